/*
 * Decides whether the first pasted line can serve as the title: the target has to be the root with
 * an empty title, and the line needs words, no value and no special settings. It changes nothing
 * itself and leaves both results to the caller.
 */
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import type { RichText } from "#client/records/rich_text.ts";
import type { CopiedLine } from "../../clipboard/copied_lines.ts";
import type { TypedTexts } from "../notes/typed_texts.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import type { OutlineTree } from "../tree/outline_tree.ts";

interface NamedLines {
  name: RichText;
  lines: readonly CopiedLine[];
}

/** Words at the top of what is pasted into an empty title are the title. Answers them and the lines below. */
export function takeDocumentName(
  pasted: readonly CopiedLine[],
  target: EditorTreeNode,
  { texts, tree }: { texts: TypedTexts; tree: OutlineTree },
): NamedLines | undefined {
  const [first, ...others] = pasted;
  if (!first || target !== tree.root || !texts.isEmpty(target.zibId)) return undefined;
  const { key, value, kind = {}, children } = first;
  // A heading level or a type is no obstacle, but another setting is: headingLevel 2 alone passes,
  // together with isPrivate it doesn't.
  const { headingLevel: _, type: __, ...looks } = kind;
  const isPlain = !value && Object.values(looks).every((is) => (is ?? false) === false);
  if (!isPlain || !richTextToString(key, { excludeImages: true }).trim()) return undefined;
  // For a with a1 below it, followed by b, the name is a and the lines are a1 and b.
  return { name: key, lines: [...children, ...others] };
}
