import type { RichText } from "#client/records/rich_text.ts";
import { service } from "#libs/shared/service.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** The two sides of a line. Without a value it has no back, which is not the same as an empty one. */
export interface LineText {
  key: RichText;
  value?: RichText;
}

/** Lines that are open in an editor, where words may stand that are not written yet. */
// Filled in client/editor/outline/provide_outline.ts
export const openLines = service<{
  /** Changes the text that the user sees and writes the result. The one way for code to rewrite a line. */
  rewrite(zib: ZibObject, change: (text: LineText) => LineText): Promise<void>;
  /** The same for what nobody has done and nobody takes back. `change` is also given the texts of earlier steps. */
  complete(zib: ZibObject, change: (text: LineText) => LineText): Promise<void>;
}>("openLines", {
  async rewrite(zib, change) {
    const { key, value } = change({ key: zib.key ?? [], ...(zib.value && { value: zib.value }) });
    await zib.updateZibProperties({ key, value });
  },
  complete(zib, change) {
    return this.rewrite(zib, change);
  },
});
