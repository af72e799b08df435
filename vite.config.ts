import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { drawnFiles } from "./client/ui/drawn_files_plugin.ts";
import { splitIcons } from "./client/ui/icons/split_icons_plugin.ts";

export default defineConfig({
  root: "client",
  plugins: [react(), tailwindcss(), splitIcons(), drawnFiles()],
  build: {
    outDir: "../dist/page",
    emptyOutDir: true,
    target: "chrome120",
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 1500,
  },
  worker: { format: "es" },
});
