import { readFileSync } from "node:fs";
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import * as icons from "./icons.ts";

/** Every icon as a file of its own, by name. A file knows nothing of the theme, so adaptive icons make one for each. */
export function drawIconFiles(): Map<string, string> {
  const [light, dark] = readFileSync(new URL("../theme/theme.css", import.meta.url), "utf8").split("\n.dark {");
  const sourcesByName = new Map<string, string>();
  for (const [handle, icon] of Object.entries(icons)) {
    const markup = renderToStaticMarkup(createElement(icon, { xmlns: "http://www.w3.org/2000/svg" }));
    const themes = handle.includes("Adaptive") ? { "-light": light, "-dark": dark } : { "": light };
    for (const [suffix, theme] of Object.entries(themes)) {
      const hueOf = (_: string, name: string) => new RegExp(`${name}: (#\\w+)`).exec(theme)![1];
      sourcesByName.set(icon.iconName + suffix, markup.replace(/var\((--hue-\w+)\)/g, hueOf));
    }
  }
  return sourcesByName;
}
