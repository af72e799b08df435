import { readFileSync } from "node:fs";
import type { Plugin } from "vite";

const TABLE = /\/icons\/icons\.ts(?:\?icon=(\w+))?$/;

/**
 * Makes each line of `icons.ts` a module of its own for the bundler, which never parts a module. An icon then loads with the code
 * that shows it, and not all with the first script.
 */
export function splitIcons(): Plugin {
  return {
    name: "split-icons",
    apply: "build",
    enforce: "pre",
    load: {
      filter: { id: TABLE },
      handler(id) {
        const wanted = TABLE.exec(id)![1];
        const lines = [...readFileSync(id.split("?")[0], "utf8").matchAll(/^export const (\w+) = .*$/gm)];
        const code = wanted
          ? `import { makeIcon } from "./make_icon.tsx";\n${lines.find(([, name]) => name === wanted)![0]}`
          : lines.map(([, name]) => `export { ${name} } from "./icons.ts?icon=${name}";`).join("\n");
        return { code, moduleSideEffects: false };
      },
    },
  };
}
