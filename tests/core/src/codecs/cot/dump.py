"""Prints the XML document on standard input as ElementTree reads it, an element a line."""
import sys
from xml.etree import ElementTree

for element in ElementTree.parse(sys.stdin.buffer).iter():
    fields = [f"{name}={value}" for name, value in element.attrib.items()]
    line = " ".join([element.tag, *fields, *filter(None, [element.text])])
    sys.stdout.buffer.write(line.encode() + b"\n")
