/*
 * Serves one PDF, and a bare page that shows it with the library's own viewer, from a local HTTP
 * server. The page loads the library from the installed package through `/library/`, and leaves
 * `openBook`, `closeBook` and `showPage` as globals for whoever drives the browser. No book is
 * opened before `openBook` is called. The server runs until the caller calls `close`.
 */
import http from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { Readable } from "node:stream";
import type { ReadableStream } from "node:stream/web";
import { fileResponse } from "#libs/shell/file_response.ts";

/** The viewer that comes with the library for PDFs, as large as the window, and nothing else. `?width=` is that of a page of 612 points. */
const page = `<!doctype html>
<link rel="stylesheet" href="/library/web/pdf_viewer.css">
<style>body { margin: 0 } #container { position: absolute; inset: 0; overflow: auto }</style>
<div id="container"><div class="pdfViewer"></div></div>
<script type="module">
  import * as library from "/library/build/pdf.mjs";
  globalThis.pdfjsLib = library;
  library.GlobalWorkerOptions.workerSrc = "/library/build/pdf.worker.mjs";
  const { EventBus, PDFViewer } = await import("/library/web/pdf_viewer.mjs");
  const container = document.querySelector("#container");
  const eventBus = new EventBus();
  const viewer = new PDFViewer({ container, eventBus, textLayerMode: 0 });
  eventBus.on("pagesinit", () => { viewer.currentScale = new URLSearchParams(location.search).get("width") / 816; });
  let opened;
  globalThis.closeBook = async () => { viewer.setDocument(null); await opened?.destroy(); };
  globalThis.openBook = async () => {
    opened = library.getDocument({ url: "/book.pdf", disableAutoFetch: true, disableStream: true, cMapUrl: "/library/cmaps/" });
    viewer.setDocument(await opened.promise);
  };
  globalThis.showPage = (number) => { viewer.currentPageNumber = number; };
</script>`;

export async function serveBareViewer(root: string, book: string): Promise<{ address: string; close(): void }> {
  const library = path.join(root, "node_modules", "pdfjs-dist");
  const server = http.createServer(async (request, response) => {
    const url = request.url ?? "/";
    // The page answers only an address with a query, so callers append `?width=`. A width of 816
    // gives a scale of 1, since 612 points are 816 CSS pixels.
    if (url.startsWith("/?")) return void response.writeHead(200, { "content-type": "text/html" }).end(page);
    // `/library/build/pdf.mjs` becomes `build/pdf.mjs` in the package.
    const file = url === "/book.pdf" ? book : path.join(library, url.replace("/library/", ""));
    try {
      // The request's headers go along and the answer's status comes back unchanged, so an answer
      // with a part of the file stays one.
      const answer = await fileResponse(file, { headers: new Headers(request.headers as Record<string, string>) });
      response.writeHead(answer.status, Object.fromEntries(answer.headers));
      if (answer.body) Readable.fromWeb(answer.body as ReadableStream).pipe(response);
      else response.end();
    } catch {
      response.writeHead(404).end();
    }
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  const close = () => {
    server.close();
    // Connections still open would keep the server from finishing its close.
    server.closeAllConnections();
  };
  return { address: `http://127.0.0.1:${port}/`, close };
}
