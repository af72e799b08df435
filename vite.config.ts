import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { splitIcons } from "./client/ui/icons/split_icons_plugin.ts";
import { emojiFiles } from "./client/ui/illustrations/emoji_files_plugin.ts";

export default defineConfig({
  root: "client",
  plugins: [react(), tailwindcss(), splitIcons(), emojiFiles()],
  build: {
    outDir: "../dist/page",
    emptyOutDir: true,
    target: "chrome120",
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 1500,
  },
  worker: { format: "es" },
});
