import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { linearEditorTextToRichText, richTextToLinearEditorText } from "#client/editor/line/items/conversion.ts";
import { isTextItem } from "#client/editor/line/items/items.ts";
import type { LineEditor } from "#client/editor/line/line_editor.ts";
import type { LineEditorPlugin } from "#client/editor/line/line_inputs.ts";
import type { AnswerItem } from "#client/editor/line/needs.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";

interface EmptyBack {
  /** The card that it belongs to. */
  zibId: string;
  front: string;
  /** Of an item of a list: what the others say. */
  others?: readonly string[];
}

/**
 * While the caret stands in the empty back of a card, or in an empty item of it, a grey text there says which key has it written. What
 * comes is typed as if by the person, and only if nobody has typed meanwhile.
 */
export function backCompletion(line: LineEditor, readItem: () => AnswerItem | undefined): LineEditorPlugin {
  const { contextZibId: zibId, readOnly } = line.inputs;
  if (!zibId || readOnly) return {};
  let running: AbortController | undefined;
  /** What a model was asked to which it knew no answer. */
  let unknown: string | undefined;

  const emptyBack = (): EmptyBack | undefined => {
    const { core } = line;
    if (core.length === 0) {
      const item = readItem();
      return item?.question ? { zibId: item.cardId, front: item.question, others: item.others } : undefined;
    }
    const back = core.delimiterPath < 0 ? undefined : core.text.slice(core.delimiterPath + 1);
    // A blank behind the sign of the card is no answer yet.
    const isEmpty = back?.every((item) => isTextItem(item) && item.text.trim() === "") === true;
    if (!isEmpty || !core.isCursorAfterDelimiter()) return undefined;
    const key = linearEditorTextToRichText(core.text.slice(0, core.delimiterPath));
    const front = RichTextStore.toStringWithoutMedia(key, { knowledgeBaseId: CURRENT_KNOWLEDGE_BASE }).trim();
    return front ? { zibId, front } : undefined;
  };
  const offered = () =>
    Tracker.nonreactive(() => {
      const back = enableAIFeatures(AiFeature.TabFlashcardsInEditor) ? emptyBack() : undefined;
      const zib = back && getZibCollection(CURRENT_KNOWLEDGE_BASE).findOne(back.zibId);
      // One that was just begun is no note yet, and is asked about again when the key is pressed.
      return zib && isAnyPrivate([zib]) ? undefined : back;
    });
  /** Tab moves an item below the one before it. */
  const keyFor = ({ others }: EmptyBack) => (others?.length ? " " : "Tab");
  const placeholderFor = (back: EmptyBack) => {
    if (running) return translate("Writing…");
    if (unknown === JSON.stringify(back)) return translate("AI could not find an answer");
    return keyFor(back) === "Tab"
      ? translate("[Press Tab] to AI-write answer")
      : translate("[Press Space] to AI-write answer");
  };

  async function complete(back: EmptyBack): Promise<void> {
    const call = new AbortController();
    running = call;
    line.view.drawDecorations();
    const { completeFlashcardBack } = await import("./complete_back.ts");
    const text = await completeFlashcardBack(back, call.signal).catch(() => undefined);
    if (running !== call) return;
    running = undefined;
    if (line.isDisposed) return;
    const asked = JSON.stringify(back);
    // Somebody who has typed an answer keeps it.
    if (JSON.stringify(emptyBack()) === asked) {
      if (text) line.commands.insertNodes(richTextToLinearEditorText(richTextOfReply(text)));
      else if (text === null) unknown = asked;
    }
    line.view.drawDecorations();
  }

  return {
    getDecorations(items, output) {
      const back = offered();
      if (!back || line.core.length > 0) delete line.element.dataset.completion;
      if (!back) return;
      const placeholder = placeholderFor(back);
      if (line.core.length === 0) {
        line.element.dataset.completion = placeholder;
        return;
      }
      line.element.style.setProperty("--completion", `"${CSS.escape(placeholder)}"`);
      output.push({ path: items.length - 1, decoration: "back_card_completion_placeholder" });
    },
    onSelectionChange: () => line.view.drawDecorationsSoon(),
    onKeyDown(event) {
      const isPlain = !event.shiftKey && !event.ctrlKey && !event.altKey && !event.metaKey;
      if (!isPlain || (event.key !== "Tab" && event.key !== " ")) return false;
      const back = offered();
      if (!back || event.key !== keyFor(back) || unknown === JSON.stringify(back)) return false;
      event.preventDefault();
      if (!running) void complete(back);
      return true;
    },
    onBlur() {
      delete line.element.dataset.completion;
      running?.abort();
      running = undefined;
    },
  };
}
