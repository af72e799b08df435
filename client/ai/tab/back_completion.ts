import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { linearEditorTextToRichText, richTextToLinearEditorText } from "#client/editor/line/items/conversion.ts";
import { isTextItem } from "#client/editor/line/items/items.ts";
import type { LineEditor } from "#client/editor/line/line_editor.ts";
import type { LineEditorPlugin } from "#client/editor/line/line_inputs.ts";
import type { AnswerItem } from "#client/editor/line/needs.ts";
import { getActiveOrFirstHierarchyEditorTree } from "#client/editor/outline/outlines_on_screen.ts";
import { awaitedNotes, whenFound } from "#client/editor/references/awaited_notes.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { hidesPrivate, sharedName } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { Env } from "#libs/shared/env.ts";
import { sourceBeside } from "./read_beside.ts";
import { keepSuggestion, keptSuggestion, pinToSentence, type Suggestion } from "./suggestions.ts";

interface EmptyBack {
  /** The card that it belongs to, or the row of a table. */
  zibId: string;
  /** Without the names of private notes: a model gets it. */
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

const textOf = (text: RichText) =>
  RichTextStore.toStringWithoutMedia(text, { knowledgeBaseId: currentKnowledgeBaseId() }).trim();

/**
 * While the caret stands in the empty back of a card, in an empty item of it or in an empty cell, a grey text there says which key has it
 * written, and what that would be as soon as a model has answered. It is typed as if by the person, and only if nobody has typed meanwhile.
 * A concept that people have already is offered in place of a second one.
 */
export function backCompletion(line: LineEditor, readItem: () => AnswerItem | undefined): LineEditorPlugin {
  const { cell, contextZibId: zibId, readOnly } = line.inputs;
  if (!zibId || readOnly) return {};
  const find = (id: string) => getZibCollection(currentKnowledgeBaseId()).findOne(id);
  /** `isAwaited`: somebody has pressed the key, and has it written when it comes. */
  let running: { asked: string; call: AbortController; isAwaited: boolean } | undefined;
  let writtenAt = Number.NEGATIVE_INFINITY;
  /** What a model was asked last, and its answer, if it came. */
  let last: { asked: string; suggestion?: Suggestion } | undefined;
  /** The one that people have of the name in front. */
  let same: { front: string; concept?: ZibObject } | undefined;
  let resting: ReturnType<typeof setTimeout> | undefined;
  /** What is read beside the line. Nobody opens another source with the caret in here. */
  let beside: { kind: string | undefined } | undefined;

  const emptyBack = (): EmptyBack | undefined => {
    const { core } = line;
    if (core.length === 0) {
      const property = cell && find(cell.columnId);
      const column = property && sharedName(property).trim();
      if (column) return { zibId: cell.rowId, front: column, columnId: cell.columnId };
      const item = cell ? undefined : readItem();
      return item?.question ? { zibId: item.cardId, front: item.question, others: item.others } : undefined;
    }
    const back = core.delimiterPath < 0 ? undefined : core.text.slice(core.delimiterPath + 1);
    // A blank behind the sign of the card is no answer yet.
    const isEmpty = back?.every((item) => isTextItem(item) && item.text.trim() === "") === true;
    if (!isEmpty || !core.isCursorAfterDelimiter()) return undefined;
    const key = linearEditorTextToRichText(core.text.slice(0, core.delimiterPath));
    const knowledgeBaseId = currentKnowledgeBaseId();
    const front = RichTextStore.toStringWithoutMedia(key, {
      ...{ knowledgeBaseId, hidesZib: hidesPrivate(knowledgeBaseId) },
    }).trim();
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
  const suggestionFor = (back: EmptyBack): Suggestion | undefined => {
    if (last?.asked === JSON.stringify(back)) return last.suggestion;
    return back.columnId || back.others?.length ? undefined : keptSuggestion(find(back.zibId), back);
  };
  const placeholderFor = (back: EmptyBack): string | undefined => {
    if (running?.isAwaited) return translate("Writing…");
    const key = keyFor(back) === "Tab" ? translate("[Press Tab]") : translate("[Press Space]");
    const concept = sameConcept(back);
    if (concept) {
      const mergeName = concept.getValueOrChildrenCardItemsAsText()?.trim();
      return mergeName
        ? translate("{{key}} to merge - {{mergeName}}", { key, mergeName })
        : translate("{{key}} to merge with existing concept", { key });
    }
    if (!navigator.onLine) return undefined;
    const suggestion = suggestionFor(back);
    if (suggestion === null) return translate("AI could not find an answer");
    if (suggestion) return `${key} ${suggestion.map(textOf).join(", ")}`;
    if (!back.columnId) beside ??= { kind: sourceBeside()?.getLearningSourceFileName() };
    const kind = beside?.kind;
    return kind
      ? translate("{{key}} to AI-write answer from your {{kind}}", { key, kind })
      : translate("{{key}} to AI-write answer", { key });
  };

  /** Until it is known which note was chosen in the front, nobody knows either whether its name may go to a model. */
  async function askOnceFound(back: EmptyBack, isAwaited: boolean): Promise<void> {
    const awaited = line.core.text.flatMap((item) =>
      item.i === RichTextElementKind.ZIB && awaitedNotes.has(item._id) ? [item._id] : [],
    );
    if (awaited.length === 0) return ask(back, isAwaited);
    await Promise.all(awaited.map(whenFound));
    const found = line.isDisposed || !line.view.hasNativeFocus ? undefined : offered();
    if (found) ask(found, isAwaited);
  }

  function ask(back: EmptyBack, isAwaited: boolean): void {
    const asked = JSON.stringify(back);
    if (running?.asked === asked) running.isAwaited ||= isAwaited;
    else {
      running?.call.abort();
      const run = { asked, call: new AbortController(), isAwaited };
      running = run;
      void answer(back, run);
    }
    line.view.drawDecorations();
  }

  async function answer(back: EmptyBack, run: NonNullable<typeof running>): Promise<void> {
    const { completeFlashcardBack } = await import("./complete_back.ts");
    const texts = await completeFlashcardBack(back, run.call.signal, () => run.isAwaited).catch(() => undefined);
    if (running !== run) return;
    running = undefined;
    const suggestion = texts?.map((text) => richTextOfReply(text)) ?? (texts as null | undefined);
    last = { asked: run.asked, suggestion };
    if (line.isDisposed) return;
    if (suggestion && run.isAwaited) await write(back, suggestion);
    else if (suggestion !== undefined && !back.columnId && !back.others?.length) {
      await keepSuggestion(back, suggestion).catch((error) => console.warn("A suggestion was not kept", error));
    }
    if (!line.isDisposed) line.view.drawDecorations();
  }

  /** Somebody who has typed an answer keeps it. */
  async function write(back: EmptyBack, [text = [], ...others]: readonly RichText[]): Promise<void> {
    const pin = back.columnId ? [] : await pinToSentence(find(back.zibId));
    if (line.isDisposed || JSON.stringify(emptyBack()) !== JSON.stringify(back)) return;
    const outline = getActiveOrFirstHierarchyEditorTree()?.controller;
    const node = outline?.focus.node;
    if (others.length > 0 && node) {
      const kind = { isCardItem: true };
      outline.clipboard.insertAt(
        node,
        [text, ...others].map((item) => ({ key: [...item, ...pin], kind, children: [] })),
      );
    } else line.commands.insertNodes(richTextToLinearEditorText([...text, ...pin]));
    writtenAt = performance.now();
  }

  /** Nobody waits for the answer yet, and nobody is told when none comes. */
  function suggest(): void {
    const back = offered();
    if (!back || back.columnId || back.others?.length || sameConcept(back) || !navigator.onLine) return;
    const wasAsked = last?.asked === JSON.stringify(back) || suggestionFor(back) !== undefined;
    if (!wasAsked) void askOnceFound(back, false);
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

  /** Enter and Tab can move the line out of its list, or back into it. Only once that is written, it counts as what it is. */
  async function drawOnceMoved(): Promise<void> {
    await getActiveOrFirstHierarchyEditorTree()?.controller.writes.whenIdle();
    if (!line.isDisposed && line.view.hasNativeFocus) line.view.drawDecorations();
  }

  return {
    getDecorations(items, output) {
      const back = offered();
      if (!back || line.core.length > 0) delete line.element.dataset.completion;
      if (!back) return;
      const placeholder = placeholderFor(back);
      if (!placeholder) {
        delete line.element.dataset.completion;
        return;
      }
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
      resting = setTimeout(async () => {
        await Tracker.nonreactive(lookForSameConcept);
        if (!line.isDisposed) Tracker.nonreactive(suggest);
      }, REST_MS);
    },
    onKeyDown(event) {
      if (event.key.length > 1 && line.core.length === 0) setTimeout(drawOnceMoved);
      const isPlain = !event.shiftKey && !event.ctrlKey && !event.altKey && !event.metaKey;
      if (!isPlain || (event.key !== "Tab" && event.key !== " ")) return false;
      const back = offered();
      if (!back && event.key === "Tab" && performance.now() - writtenAt < SEEN_MS) {
        event.preventDefault();
        return true;
      }
      if (!back || event.key !== keyFor(back)) return false;
      const concept = sameConcept(back);
      const suggestion = concept ? undefined : Tracker.nonreactive(() => suggestionFor(back));
      if (!concept && (suggestion === null || !navigator.onLine)) return false;
      event.preventDefault();
      // What is typed meanwhile is meant for the line that comes.
      if (concept) {
        void holdingKeys(async () => (await import("./same_concept.ts")).mergeIntoConcept(zibId, concept));
      }
      if (suggestion) void holdingKeys(() => write(back, suggestion));
      else if (!concept) void askOnceFound(back, true);
      return true;
    },
    onBlur() {
      delete line.element.dataset.completion;
      clearTimeout(resting);
      running?.call.abort();
      running = undefined;
      beside = undefined;
    },
  };
}
