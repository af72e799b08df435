import { readdirSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import type { Plugin } from "vite";

/** Tables of characters, fonts that every reader has to bring, and decoders of pictures. */
const FOLDERS = ["cmaps", "iccs", "standard_fonts", "wasm"];
const library = path.dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));

/** Puts the files that the library for PDFs asks for by their names among those of the page. */
export function pdfEngineFiles(): Plugin {
  const files = new Map(
    FOLDERS.flatMap((folder) =>
      readdirSync(path.join(library, folder)).map((name) => [
        `offline_assets/pdf_engine/${folder}/${name}`,
        path.join(library, folder, name),
      ]),
    ),
  );
  return {
    name: "pdf-engine-files",
    generateBundle() {
      for (const [fileName, file] of files) this.emitFile({ type: "asset", fileName, source: readFileSync(file) });
    },
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const file = files.get(request.url?.slice(1) ?? "");
        if (file) response.setHeader("content-type", "application/octet-stream").end(readFileSync(file));
        else next();
      });
    },
  };
}
