/*
 * Answers the requests for public plugins: a list with one entry, and that plugin's files, read
 * from the sample plugin in the docs folder.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import type { Answers } from "./answers.ts";

const sampleFolder = path.join(import.meta.dirname, "..", "..", "docs", "sample_plugin");
const types: Record<string, string> = { ".html": "text/html", ".js": "text/javascript", ".json": "application/json" };

/** The list of public plugins, and the pages of the one that it has. */
export function pluginAnswers(): Answers {
  return {
    "/plugins/get_plugins": () => ({
      body: [
        { _id: "letter-count", latestManifest: { name: "Letter count", description: "", author: "" }, numInstalls: 1 },
      ],
    }),
    "GET /plugins/letter-count/:file"({ params }) {
      const type = types[path.extname(params.file!)];
      if (!type) return { refuse: "NOT_FOUND" };
      const headers = { "content-type": type, "access-control-allow-origin": "*" };
      // The base name drops any folders from the parameter, so files are read from the sample
      // folder itself. The header lets pages of other origins load them.
      return { body: readFileSync(path.join(sampleFolder, path.basename(params.file!))), headers };
    },
  };
}
