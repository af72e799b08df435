import { pages } from "#client/model/decks/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { type ToastOptions, toast } from "./toast.ts";

/** `visit`: where the user asked for it. Whoever writes, or has gone elsewhere since, is only told. */
export async function openAfterWait(
  visit: object,
  open: () => unknown,
  { text, label, autoClose }: { text: string; label: string } & Pick<ToastOptions, "autoClose">,
): Promise<void> {
  if (pages().visit() === visit) await open();
  else toast.success(text, { autoClose, action: { label, run: () => void open() } });
}

export const showAfterWait = (visit: object, note: ZibObject, open = () => note.zoomIntoZib()): Promise<void> =>
  openAfterWait(visit, open, {
    text: translate("“{{name}}” is in your notes now.", { name: note.getKeyAsString() }),
    label: translate("Show"),
  });
