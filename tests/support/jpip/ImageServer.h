/*
 * Serves images over JPIP from a Python process that lives as long as this object. `makePicture`
 * writes a source picture into the shared temporary folder, and `compress` turns it into an image
 * that a client can name in `connect`. `fetch` then asks for one window and blocks until the
 * client is idle again.
 */
#pragma once

#include <stdexcept>
#include <string>

#include "quarnel/protocols/jpip/Client.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

namespace quarnel::test {

/// Runs jpip_server.py on a folder of images that OpenJPEG's encoder makes.
class ImageServer {
public:
    using Client = protocols::jpip::Client;
    static constexpr char kHost[] = "127.0.0.1";

    std::string path(const std::string& name) const { return _folder / name; }
    unsigned short port() const { return _port; }

    /// `size` is the rest of make_image.py's arguments.
    void makePicture(const std::string& name, const std::string& size) {
        runPython("tests/support/jpip/make_image.py", words(path(name) + " " + size));
    }

    void compress(const std::string& picture, const std::string& name, const std::string& options) {
        // The picture must already be in the folder. `-PLT` has the encoder write packet length
        // markers into the codestream.
        run(words("opj_compress -PLT -i " + path(picture) + " -o " + path(name) + " " + options));
    }

    bool connect(Client& client, const std::string& name,
                 Client::TransportProtocolEnum transport = Client::TRANSPORT_HTTP,
                 protocols::jpip::Cache* cache = nullptr) const {
        return client.initialize() &&
               client.connect(kHost, name, _port, 0, transport, cache, 20000);
    }

    /// Requests a window, and waits for the outcome.
    static Client::StatusEnum fetch(Client& client, const Size& frame, const Size& region,
                                    const Point<unsigned int>& offset = {}) {
        // A refusal throws at once, since waiting would then report the status of something other
        // than this request.
        if (!client.setViewWindow(frame, region, offset)) {
            throw std::runtime_error("request refused");
        }
        return await(client);
    }

    // Sets no time limit of its own: it looks every millisecond and returns only when the client
    // is no longer active.
    static Client::StatusEnum await(const Client& client) {
        while (client.isActive()) Thread::sleep(1);
        return client.getStatus();
    }

private:
    // The order of these three matters. The server is given the folder's path, and the port is the
    // first line it prints, so construction blocks until that line arrives and throws if it is not
    // a number. Destruction runs backwards, so the process object goes before its folder.
    TemporaryDirectory _folder;
    Process _process{{python(), sourcePath("tests/support/jpip/jpip_server.py"), _folder.path()}};
    unsigned short _port = std::stoi(_process.readLine());
};

}  // namespace quarnel::test
