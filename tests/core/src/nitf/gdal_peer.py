"""What GDAL makes of a NITF file.

fields FILE   prints NAME=value for its headers, texts, data extensions and tagged extensions
pixels FILE   writes the samples of each image in turn, the bands of a pixel together
"""

import sys
from xml.etree import ElementTree

from osgeo import gdal, gdal_array


def print_xml_fields(dataset, domain):
    for document in dataset.GetMetadata_List(domain) or []:
        for record in ElementTree.fromstring(document):
            for problem in [*record.iter("warning"), *record.iter("error")]:
                sys.exit(problem.text)
            for field in record.iter("field"):
                print(f"{record.get('name')}.{field.get('name')}={field.get('value')}")


def fields(path):
    dataset = gdal.Open(path)
    for domain in ["", "TEXT"]:
        for name, value in dataset.GetMetadata(domain).items():
            print(f"{name}={value}")
    print_xml_fields(dataset, "xml:TRE")
    print_xml_fields(dataset, "xml:DES")


def pixels(path):
    for name in [name for name, _ in gdal.Open(path).GetSubDatasets()] or [path]:
        samples = gdal_array.DatasetReadAsArray(gdal.Open(name), interleave="pixel")
        sys.stdout.buffer.write(samples.tobytes())


gdal.UseExceptions()
{"fields": fields, "pixels": pixels}[sys.argv[1]](sys.argv[2])
