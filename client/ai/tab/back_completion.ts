import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { linearEditorTextToRichText, richTextToLinearEditorText } from "#client/editor/line/items/conversion.ts";
import { isTextItem } from "#client/editor/line/items/items.ts";
import type { LineEditor } from "#client/editor/line/line_editor.ts";
import type { LineEditorPlugin } from "#client/editor/line/line_inputs.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";

/**
 * While the caret stands in the empty back of a card, a grey text there says that Tab has it written. What comes is typed as if by the
 * person, and only if nobody has typed meanwhile.
 */
export function backCompletion(line: LineEditor): LineEditorPlugin {
  const zibId = line.inputs.contextZibId;
  if (!zibId || line.inputs.readOnly) return {};
  let running: AbortController | undefined;
  /** The front to which a model knew no back. */
  let unknownFront: string | undefined;

  const frontOf = () => {
    const front = linearEditorTextToRichText(line.core.text.slice(0, line.core.delimiterPath));
    return RichTextStore.toStringWithoutMedia(front, { knowledgeBaseId: CURRENT_KNOWLEDGE_BASE }).trim();
  };
  const isInEmptyBack = () => {
    const { core } = line;
    const back = core.delimiterPath < 0 ? undefined : core.text.slice(core.delimiterPath + 1);
    // A blank behind the sign of the card is no answer yet.
    const isEmpty = back?.every((item) => isTextItem(item) && item.text.trim() === "") === true;
    return isEmpty && core.isCursorAfterDelimiter() && frontOf() !== "";
  };
  const isOffered = () =>
    Tracker.nonreactive(() => {
      if (!enableAIFeatures(AiFeature.TabFlashcardsInEditor) || !isInEmptyBack()) return false;
      const zib = getZibCollection(CURRENT_KNOWLEDGE_BASE).findOne(zibId);
      // One that was just begun is no note yet, and is asked about again when Tab is pressed.
      return !zib || !isAnyPrivate([zib]);
    });
  const placeholder = () => {
    if (running) return translate("Writing…");
    return unknownFront === frontOf()
      ? translate("AI could not find an answer")
      : translate("[Press Tab] to AI-write answer");
  };

  async function complete(): Promise<void> {
    const front = frontOf();
    const call = new AbortController();
    running = call;
    line.view.drawDecorations();
    const { completeFlashcardBack } = await import("./complete_back.ts");
    const back = await completeFlashcardBack(zibId!, front, call.signal).catch(() => undefined);
    if (running !== call) return;
    running = undefined;
    if (line.isDisposed) return;
    // Somebody who has typed an answer keeps it.
    if (isInEmptyBack() && frontOf() === front) {
      if (back) line.commands.insertNodes(richTextToLinearEditorText(richTextOfReply(back)));
      else if (back === null) unknownFront = front;
    }
    line.view.drawDecorations();
  }

  return {
    getDecorations(items, output) {
      if (!isOffered()) return;
      line.element.style.setProperty("--completion", `"${CSS.escape(placeholder())}"`);
      output.push({ path: items.length - 1, decoration: "back_card_completion_placeholder" });
    },
    onSelectionChange: () => line.view.drawDecorationsSoon(),
    onKeyDown(event) {
      const isTab = event.key === "Tab" && !event.shiftKey && !event.ctrlKey && !event.altKey && !event.metaKey;
      if (!isTab || !isOffered() || unknownFront === frontOf()) return false;
      event.preventDefault();
      if (!running) void complete();
      return true;
    },
    onBlur() {
      running?.abort();
      running = undefined;
    },
  };
}
