import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

export default defineConfig({
  root: "client",
  plugins: [react(), tailwindcss()],
  build: {
    outDir: "../dist/page",
    emptyOutDir: true,
    target: "chrome120",
    chunkSizeWarningLimit: 1500,
  },
  worker: { format: "es" },
});
