import { HighlightChoiceOrder, HighlightColorNumbers } from "#client/records/highlight_colors.ts";
import { Env } from "#libs/shared/env.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** Gives a new option of a property a colour by which it can be told from the others, as long as there is one. */
export async function assignUnusedHighlightColor(parent: ZibObject, option: ZibObject): Promise<void> {
  const taken = (await parent.childrenZibAsync()).map((sibling) => sibling.getHighlightColor());
  const free = HighlightChoiceOrder.map((color) => HighlightColorNumbers[color]).filter(
    (name) => !taken.includes(name),
  );
  const color = free[Env.app.isAutomatedRun ? 0 : Math.floor(Math.random() * free.length)];
  if (color !== option.getHighlightColor()) await option.setHighlightColor(color);
}
