/*
 * Draws the pictures once when the plugin is made, then emits them as assets in a build and
 * answers requests for them from memory on the development server. Both ways use the same map, so
 * they offer the same files.
 */
import type { Plugin } from "vite";
import { drawEmojiPictures } from "./emoji_artwork.ts";

/** Puts the pictures of documents and folders among the page's files. */
export function emojiFiles(): Plugin {
  // The keys have no leading slash, as `emitFile` takes relative names; the server therefore cuts
  // the slash off the request's URL before it looks one up.
  const sourcesByFile = new Map([...drawEmojiPictures()].map(([id, svg]) => [`offline_assets/emoji/${id}.svg`, svg]));
  return {
    name: "emoji-files",
    generateBundle() {
      for (const [fileName, source] of sourcesByFile) this.emitFile({ type: "asset", fileName, source });
    },
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        const source = sourcesByFile.get(request.url?.slice(1) ?? "");
        if (source) response.setHeader("content-type", "image/svg+xml").end(source);
        else next();
      });
    },
  };
}
