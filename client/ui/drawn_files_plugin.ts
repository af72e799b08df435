/*
 * Offers SVG pictures drawn by code under fixed file names, both in a build and on the development
 * server. All of them are drawn once, when the plugin is created, into a map from file name to
 * source. The build emits each entry as an asset, and the server answers from the same map.
 */
import type { Plugin } from "vite";
import { drawIconFiles } from "./icons/icon_files.ts";
import { drawEmojiPictures } from "./illustrations/emoji_artwork.ts";
import { drawOnboardingPictures } from "./illustrations/onboarding_artwork.ts";

/** Puts what is drawn by code among the page's files, for whoever needs a picture's address. */
export function drawnFiles(): Plugin {
  const inFolder = (folder: string, sourcesById: Map<string, string>) =>
    [...sourcesById].map(([id, svg]) => [`offline_assets/${folder}/${id}.svg`, svg] as const);
  const sourcesByFile = new Map<string, string>([
    ...inFolder("emoji", drawEmojiPictures()),
    ...inFolder("svg_icons", drawIconFiles()),
    ...inFolder("svg/onboarding/v2", drawOnboardingPictures()),
  ]);
  return {
    name: "drawn-files",
    generateBundle() {
      for (const [fileName, source] of sourcesByFile) this.emitFile({ type: "asset", fileName, source });
    },
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        // The map's names have no leading slash, so it is cut off the address. Whatever is not
        // found goes on to the next handler.
        const source = sourcesByFile.get(request.url?.slice(1) ?? "");
        if (source) response.setHeader("content-type", "image/svg+xml").end(source);
        else next();
      });
    },
  };
}
