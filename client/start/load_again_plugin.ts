import type { Plugin } from "vite";

const HELPER = "\0vite/preload-helper.js";
const LOADS = "export const __vitePreload =";
const TELLS = '"vite:preloadError"';

/**
 * Parts of the page that load on first use are asked for again when the browser could not bring them: its network process may have
 * ended under the request, and is there again a moment later. Each part comes through this one function of the bundler.
 */
export function loadAgain(): Plugin {
  return {
    name: "load-again",
    apply: "build",
    transform: {
      filter: { id: /preload-helper/ },
      handler(code, id) {
        if (id !== HELPER) return undefined;
        if (!code.includes(LOADS) || !code.includes(TELLS)) this.error("The bundler loads parts in another way now");
        return {
          code: code.replace(LOADS, "const loadPart =").replace(TELLS, '"partIsMissing"') + loadPartSurely,
          map: null,
        };
      },
    },
  };
}

/** Only the last failure is told: before the first screen it has the whole page load anew. */
const loadPartSurely = `
export const __vitePreload = async (...part) => {
  for (const wait of [100, 400, 1500, undefined]) {
    try {
      return await loadPart(...part);
    } catch (error) {
      if (!/Failed to fetch dynamically|Unable to preload/.test(error?.message)) throw error;
      if (wait === undefined) {
        dispatchEvent(Object.assign(new Event(${TELLS}), { payload: error }));
        throw error;
      }
      await new Promise((resolve) => setTimeout(resolve, wait));
    }
  }
};`;
