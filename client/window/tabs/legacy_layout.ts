import { fromWindowString, type PaneContent, toWindowString } from "./window_string.ts";
import type { WindowTree } from "./window_tree.ts";

type LegacyLayout =
  string | { first: LegacyLayout; second: LegacyLayout; direction: "row" | "column"; splitPercentage?: number };

/** Of a tab as the earlier plugin for tabs stored it. Throws for what is no such layout. */
export function legacyLayoutToWindowString(json: string): string {
  return toWindowString(convert(JSON.parse(json)));
}

function convert(layout: LegacyLayout): WindowTree<PaneContent> {
  if (typeof layout !== "string") {
    const { first, second, direction, splitPercentage = 50 } = layout;
    return { first: convert(first), second: convert(second), direction, splitPercentage, isPaired: false };
  }
  const pane = fromWindowString(layout);
  if (!pane) throw new Error(`"${layout}" names no pane`);
  return pane;
}
