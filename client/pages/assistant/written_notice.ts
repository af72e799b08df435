import { flushAllTextCaches } from "#client/editor/line/zib_text_cache.ts";
import { undoHistory, type WrittenApart } from "#client/model/undo/undo_history.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { truncateTitle } from "#client/runtime/values/texts.ts";
import { shownToasts, toast } from "#client/ui/popups/toast.ts";

const NOTICE = "assistant-has-written";

interface Written {
  document: ZibObject;
  takeBack: NonNullable<WrittenApart<unknown>["takeBack"]>;
}

/** What the notice on screen takes back. Who has closed it keeps what it was about. */
let told: Written[] = [];

/**
 * No key takes back what an assistant writes while somebody works, so a notice that stays does. What a tool has written before it
 * failed goes again.
 */
export async function writeForAssistant<T extends string | { note: ZibObject }>(run: () => Promise<T>): Promise<T> {
  await flushAllTextCaches();
  const { result, takeBack } = await undoHistory.apart("assistant", () => Promise.allSettled([run()]));
  const [outcome] = result;
  if (outcome.status === "rejected") {
    await takeBack?.();
    throw outcome.reason;
  }
  if (takeBack && typeof outcome.value !== "string") await tell(outcome.value.note, takeBack);
  return outcome.value;
}

async function tell(note: ZibObject, takeBack: Written["takeBack"]): Promise<void> {
  const above = await note.getAncestorsAsync();
  const document = above.findLast((zib) => zib.isTaggedAsDocument()) ?? above[0] ?? note;
  if (!shownToasts.getNonReactive().some(({ id }) => id === NOTICE)) told = [];
  told.push({ document, takeBack });
  const count = new Set(told.map((each) => each.document._id)).size;
  const text =
    count > 1
      ? translate("An assistant has written in {{count, number}} documents.", { count })
      : translate("An assistant has written in “{{title}}”.", { title: truncateTitle(titleOrUntitled(document)) });
  toast.info(text, { id: NOTICE, autoClose: false, action: { label: translate("Undo"), run: () => void undoAll() } });
}

async function undoAll(): Promise<void> {
  const written = told;
  told = [];
  for (const { takeBack } of written.toReversed()) await takeBack();
}
