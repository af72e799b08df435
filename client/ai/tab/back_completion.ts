import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { linearEditorTextToRichText, richTextToLinearEditorText } from "#client/editor/line/items/conversion.ts";
import { isTextItem } from "#client/editor/line/items/items.ts";
import type { LineEditor } from "#client/editor/line/line_editor.ts";
import type { LineEditorPlugin } from "#client/editor/line/line_inputs.ts";
import type { AnswerItem } from "#client/editor/line/needs.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { Env } from "#libs/shared/env.ts";
import { sourceBeside } from "./read_beside.ts";

interface EmptyBack {
  /** The card that it belongs to, or the row of a table. */
  zibId: string;
  front: string;
  /** Of an item of a list: what the others say. */
  others?: readonly string[];
  /** Of a cell. */
  columnId?: string;
}

/** What was typed last is written by then. */
const REST_MS = 1200;
/** Whoever presses Tab once more has not seen yet that the answer has come. It would move the line. */
const SEEN_MS = 400;

/**
 * While the caret stands in the empty back of a card, in an empty item of it or in an empty cell, a grey text there says which key has it
 * written. What comes is typed as if by the person, and only if nobody has typed meanwhile. A concept that people have already is offered
 * in place of a second one.
 */
export function backCompletion(line: LineEditor, readItem: () => AnswerItem | undefined): LineEditorPlugin {
  const { cell, contextZibId: zibId, readOnly } = line.inputs;
  if (!zibId || readOnly) return {};
  const find = (id: string) => getZibCollection(CURRENT_KNOWLEDGE_BASE).findOne(id);
  let running: AbortController | undefined;
  let writtenAt = Number.NEGATIVE_INFINITY;
  /** What a model was asked to which it knew no answer. */
  let unknown: string | undefined;
  /** The one that people have of the name in front. */
  let same: { front: string; concept?: ZibObject } | undefined;
  let resting: ReturnType<typeof setTimeout> | undefined;
  /** What is read beside the line. Nobody opens another source with the caret in here. */
  let beside: { kind: string | undefined } | undefined;

  const emptyBack = (): EmptyBack | undefined => {
    const { core } = line;
    if (core.length === 0) {
      const column = cell && find(cell.columnId)?.getKeyAsString().trim();
      if (column) return { zibId: cell.rowId, front: column, columnId: cell.columnId };
      const item = cell ? undefined : readItem();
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
      const feature = cell ? AiFeature.TabTables : AiFeature.TabFlashcardsInEditor;
      const back = enableAIFeatures(feature) ? emptyBack() : undefined;
      const zib = back && find(back.zibId);
      // One that was just begun is no note yet, and is asked about again when the key is pressed.
      return zib && isAnyPrivate([zib]) ? undefined : back;
    });
  /** Tab moves an item below the one before it, and goes on to the next cell. */
  const keyFor = ({ others, columnId }: EmptyBack) =>
    others?.length || columnId || Env.mobile.isPhoneOrTablet ? " " : "Tab";
  const sameConcept = ({ front }: EmptyBack) => (same?.front === front ? same.concept : undefined);
  const placeholderFor = (back: EmptyBack) => {
    if (running) return translate("Writing…");
    const key = keyFor(back) === "Tab" ? translate("[Press Tab]") : translate("[Press Space]");
    const concept = sameConcept(back);
    if (concept) {
      const mergeName = concept.getValueOrChildrenCardItemsAsText()?.trim();
      return mergeName
        ? translate("{{key}} to merge - {{mergeName}}", { key, mergeName })
        : translate("{{key}} to merge with existing concept", { key });
    }
    if (unknown === JSON.stringify(back)) return translate("AI could not find an answer");
    if (!back.columnId) beside ??= { kind: sourceBeside()?.getLearningSourceFileName() };
    const kind = beside?.kind;
    return kind
      ? translate("{{key}} to AI-write answer from your {{kind}}", { key, kind })
      : translate("{{key}} to AI-write answer", { key });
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
      if (text) {
        line.commands.insertNodes(richTextToLinearEditorText(richTextOfReply(text)));
        writtenAt = performance.now();
      } else if (text === null) unknown = asked;
    }
    line.view.drawDecorations();
  }

  async function lookForSameConcept(): Promise<void> {
    const back = offered();
    const isConcept = back?.zibId === zibId && find(zibId!)?.type === ZibType.CONCEPT;
    if (!back || !isConcept || same?.front === back.front) return;
    same = { front: back.front };
    const { findSameConcept } = await import("./same_concept.ts");
    const concept = await findSameConcept(back.zibId).catch(() => undefined);
    if (!concept || same?.front !== back.front || line.isDisposed) return;
    same = { front: back.front, concept };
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
    onSelectionChange() {
      line.view.drawDecorationsSoon();
      clearTimeout(resting);
      resting = setTimeout(() => void Tracker.nonreactive(lookForSameConcept), REST_MS);
    },
    onKeyDown(event) {
      const isPlain = !event.shiftKey && !event.ctrlKey && !event.altKey && !event.metaKey;
      if (!isPlain || (event.key !== "Tab" && event.key !== " ")) return false;
      const back = offered();
      if (!back && event.key === "Tab" && performance.now() - writtenAt < SEEN_MS) {
        event.preventDefault();
        return true;
      }
      if (!back || event.key !== keyFor(back)) return false;
      const concept = sameConcept(back);
      if (!concept && unknown === JSON.stringify(back)) return false;
      event.preventDefault();
      // What is typed meanwhile is meant for the line that comes.
      if (concept) {
        void holdingKeys(async () => (await import("./same_concept.ts")).mergeIntoConcept(zibId, concept));
      }
      if (!concept && !running) void complete(back);
      return true;
    },
    onBlur() {
      delete line.element.dataset.completion;
      clearTimeout(resting);
      running?.abort();
      running = undefined;
      beside = undefined;
    },
  };
}
