import { isBuiltin } from "node:module";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vite";
import { pdfEngineFiles } from "./client/reader/engine/engine_files_plugin.ts";
import { firstScreenFiles } from "./client/start/first_screen_file.ts";
import { loadAgain } from "./client/start/load_again_plugin.ts";
import { drawnFiles } from "./client/ui/drawn_files_plugin.ts";
import { splitIcons } from "./client/ui/icons/split_icons_plugin.ts";

export default defineConfig({
  root: "client",
  plugins: [react(), tailwindcss(), splitIcons(), drawnFiles(), pdfEngineFiles(), loadAgain()],
  build: {
    outDir: "../dist/page",
    emptyOutDir: true,
    target: "chrome120",
    // The names of all parts that a part needs would make the first script longer, and the files are on this computer.
    modulePreload: {
      polyfill: false,
      resolveDependencies: (_, parts) => parts.filter((part) => part.endsWith(".css")),
    },
    chunkSizeWarningLimit: 1500,
    rolldownOptions: {
      output: { codeSplitting: { groups: firstScreenFiles() } },
      // What another feature loads on first use may well be in the file of the first screen.
      checks: { ineffectiveDynamicImport: false, bundlerTimings: false },
    },
  },
  server: {
    headers: {
      // As `libs/desktop/schemes/app_scheme.ts` sends it, but with the scripts and styles that this server writes into the page.
      "content-security-policy":
        "script-src 'self' 'unsafe-inline' 'wasm-unsafe-eval'; script-src-attr 'none'; frame-src http: https: data: blob:",
    },
  },
  worker: { format: "es", plugins: () => [withoutNode("tesseract.js-core")] },
});

/** For a package with a part for Node that no browser comes to. */
function withoutNode(name: string): Plugin {
  return {
    name: `${name} without Node`,
    enforce: "pre",
    resolveId: (id, importer) => (importer?.includes(name) && isBuiltin(id) ? "\0nothing" : undefined),
    load: (id) => (id === "\0nothing" ? "export {}" : undefined),
  };
}
