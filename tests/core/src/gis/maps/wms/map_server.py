"""MapServer over a known GeoTIFF, and OWSLib as a second client.

map_server.py serve FOLDER                 prints its port; the path is the version to default to
map_server.py describe PORT VERSION        prints the capabilities
map_server.py fetch PORT VERSION FILE WEST SOUTH EAST NORTH WIDTH HEIGHT
"""
import http.server
import os
import pathlib
import shutil
import subprocess
import sys


def write_ground(path):
    """Red counts 256ths of a degree east from 13 E, and green south from 52 N."""
    import numpy
    from osgeo import gdal
    rows, columns = numpy.indices((256, 256), numpy.uint8)
    image = gdal.GetDriverByName("GTiff").Create(str(path), 256, 256, 3)
    image.SetGeoTransform((13, 1 / 256, 0, 52, 0, -1 / 256))
    image.SetProjection("EPSG:4326")
    image.WriteRaster(0, 0, 256, 256, numpy.stack([columns, rows, rows ^ columns]).tobytes())


def serve(folder):
    folder = pathlib.Path(folder)
    write_ground(folder / "ground.tif")
    mapfile = shutil.copy(pathlib.Path(__file__).with_name("ground.map"), folder)
    (folder / "server.conf").write_text(f'CONFIG ENV MS_MAPFILE "{mapfile}" END END\n')

    class Front(http.server.BaseHTTPRequestHandler):
        def do_GET(self):
            version, _, query = self.path[1:].partition("?")
            if "VERSION=" not in query.upper():
                query += "&VERSION=" + version
            environment = dict(os.environ, REQUEST_METHOD="GET", QUERY_STRING=query,
                               MAPSERVER_CONFIG_FILE=str(folder / "server.conf"))
            answer = subprocess.run(["mapserv"], env=environment, stdout=subprocess.PIPE).stdout
            self.wfile.write(b"HTTP/1.0 200 OK\r\n" + answer)

    server = http.server.HTTPServer(("127.0.0.1", 0), Front)
    print(server.server_port, flush=True)
    server.serve_forever()


def connect(port, version):
    from owslib.wms import WebMapService
    os.environ["no_proxy"] = "127.0.0.1"
    url = f"http://127.0.0.1:{port}/{version}"
    service = WebMapService(url, version=version)
    return service, url


def show(*values):
    print("".join(f"{value:g}|" if isinstance(value, float) else f"{value or ''}|"
                  for value in values))


def describe(port, version):
    service, _ = connect(port, version)
    about, contact = service.identification, service.provider.contact
    show(about.version, about.type, about.title, about.abstract, about.fees,
         about.accessconstraints, service.provider.url, *about.keywords)
    show(contact.name, contact.organization, contact.position, contact.address, contact.city,
         contact.region, contact.postcode, contact.country)
    show(*service.exceptions)
    for operation in service.operations:
        show(operation.name, operation.methods[0]["url"], *operation.formatOptions)
    for layer in service.contents.values():
        show(layer.name, layer.title, layer.abstract, float(layer.queryable), float(layer.opaque),
             *layer.boundingBoxWGS84, *layer.keywords)
    show(*sorted(service["world"].crsOptions))
    style = service["places"].styles["default"]
    show(style["title"], style["legend"])


def fetch(port, version, path, *numbers):
    service, url = connect(port, version)
    for method in service.getOperationByName("GetMap").methods:
        method["url"] = url
    answer = service.getmap(layers=["ground"], srs="EPSG:4326", format="image/png",
                            bbox=[float(number) for number in numbers[:4]],
                            size=[int(number) for number in numbers[4:]])
    pathlib.Path(path).write_bytes(answer.read())


{"serve": serve, "describe": describe, "fetch": fetch}[sys.argv[1]](*sys.argv[2:])
