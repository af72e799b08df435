import { addressOfFile } from "#client/model/files/stored_files.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { ensureCodeGrammars } from "#client/ui/code/code_grammars.ts";
import { loadTypesetter } from "#client/ui/formulas/typesetting.ts";

/** So that a card is whole in its first frame. Nobody waits for it: what fails here fails again, in sight. */
export function preloadMedia(zib: ZibObject): void {
  if (typeof Image === "undefined") return;
  if (zib.getIsCode()) ensureCodeGrammars(zib.getCodeLook().language).catch(() => {});
  for (const item of [...(zib.key ?? []), ...(zib.value ?? [])]) {
    if (typeof item === "string") continue;
    if (item.i === RichTextElementKind.IMAGE) new Image().src = addressOfFile(item.url);
    if (item.i === RichTextElementKind.LATEX) loadTypesetter(item.text).catch(() => {});
  }
}
