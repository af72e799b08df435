import { isAnyPrivate, mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import type { LineEditorPlugin } from "#client/editor/line/line_inputs.ts";
import { backWriting, imageReading, pastedQuestions } from "#client/editor/line/needs.ts";
import { outlineAdditions } from "#client/editor/outline/needs.ts";
import { picturesOf } from "#client/model/payloads/pictures.ts";
import { clozeIdentifiersInText } from "#client/model/rich_text/clozes.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { tableAutofill } from "#client/model/tags/needs.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { onAppStarted } from "#client/runtime/window/app_start.ts";
import { AiFeature, enableAIFeatures, isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { SparklesOneIcon } from "#client/ui/icons/icons.ts";
import { type ExplainedText, textExplanations } from "#client/ui/needs.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import type { ExplainedElement } from "./concepts/explained_text.ts";

/** For windows, once at start-up. */
export function provideAi(): void {
  provide(imageReading, {
    // The pictures of a knowledge base that stays on this computer stay there too.
    enableAIFeatures: () => enableAIFeatures(AiFeature.ImageToText) && !isLocalKnowledgeBase(currentKnowledgeBaseId()),
    async readImage(url, zibId, run) {
      const { convertImageToText } = await import("./cards/read_image.ts");
      // A single look, without a reactive dependency. If the note is gone by the time the module
      // is loaded, there is no result.
      const zib = getZibCollection(currentKnowledgeBaseId()).findOne(zibId, { reactive: false });
      if (!zib) return undefined;
      // A picture handed in comes first, then the note's own picture with this URL. If neither is
      // found, the bare URL is read.
      const image =
        run?.image ??
        picturesOf(zib)
          .filter(isRichTextImageItem)
          .find((each) => each.url === url);
      return convertImageToText(image ?? { url }, { about: [zib], signal: run?.signal }, run?.onMessage);
    },
  });
  provide(pastedQuestions, {
    offerCards: async (...paste) => (await import("./cards/pasted_cards.ts")).offerCardsOfPaste(...paste),
  });
  // The services for pictures, pastes and tables and the commands stand outside this condition, so
  // they are provided without a backend URL as well.
  if (backendBaseUrl) {
    provide(textExplanations, { attach: attachLater });
    const early: (() => void)[] = [];
    provide(backWriting, {
      // Who writes while the application starts has the line open already.
      pluginFor(line, readItem) {
        // The line keeps this empty object from the start. It is filled later in place, because a
        // new object would not reach the line. Object.assign copies own properties only, so
        // methods on a prototype would be missing.
        const plugin: LineEditorPlugin = {};
        early.push(() => {
          // The line may have been closed while the application started.
          if (line.isDisposed) return;
          Object.assign(plugin, backWriting().pluginFor(line, readItem));
          // The focused line had its selection before the plugin could hear of it, so it is told
          // once now.
          if (line.view.hasNativeFocus) plugin.onSelectionChange?.();
        });
        return plugin;
      },
    });
    onAppStarted(async () => {
      const { backCompletion } = await import("./tab/back_completion.ts");
      provide(backWriting, { pluginFor: backCompletion });
      for (const join of early) join();
    });
    outlineAdditions.add(async (outline) =>
      (await import("./concepts/terms_in_notes.ts")).underlineTermsInNotes(outline),
    );
    outlineAdditions.add(async (outline) => new (await import("./tables/fill_on_leaving.ts")).FillOnLeaving(outline));
  }
  provide(tableAutofill, {
    isOffered: (column) => mayUseAi([column], AiFeature.TabTables),
    start: async (row) => (await import("./tables/autofill.ts")).autofillZibColumns(row),
    startColumn: async (...column) => (await import("./tables/autofill.ts")).autofillColumn(...column),
  });
  addCommands({
    askAi: {
      row: {
        name: "Ask AI",
        category: "AI Tools",
        quickCode: "ask",
        when: "onLines",
        icon: SparklesOneIcon,
        keywords: "rewrite improve correct translate clean up lecture notes question",
      },
      action: {
        isOffered: ({ lines, zibs, isInTitle }) =>
          enableAIFeatures(AiFeature.AskAi) && lines.length > 0 && !isInTitle && !isAnyPrivate(zibs),
        opens: true,
        async run(lookup) {
          // The selection is read before the import is awaited, since it can change while the
          // module loads. The range is cloned because the selection's own range can move along
          // with it.
          const selected = lookup.line?.commands.readSelection();
          const words = selected && getSelection()?.getRangeAt(0).cloneRange();
          await (await import("./ask/ask_lines.ts")).askAboutLines(lookup, selected, words);
        },
      },
    },
    makeCardOfLine: {
      row: {
        name: "Turn into Flashcard",
        category: "AI Tools",
        quickCode: "tif",
        when: ["cards", "onLines"],
        icon: SparklesOneIcon,
        keywords: "question answer rewrite sentence card",
      },
      action: {
        // Offered for exactly one line, outside the title, whose note has no value and no clozes
        // yet.
        isOffered: ({ isInTitle, lines, zibs }) =>
          enableAIFeatures(AiFeature.TabFlashcardsInEditor) &&
          lines.length === 1 &&
          !isInTitle &&
          !isAnyPrivate(zibs) &&
          // Its clozes are cards already, and would be gone with their history.
          !zibs.some(({ key, value }) => value?.length || clozeIdentifiersInText(key).length),
        async run(lookup) {
          await lookup.settle();
          // Read only after settling, as a line just begun may have no note before. An empty note
          // makes no card.
          const [zib] = lookup.zibs;
          if (zib && !zib.isTextEmpty()) await (await import("./tab/card_of_line.ts")).makeCardOfLine(zib);
        },
      },
    },
    explain: {
      action: {
        isOffered: ({ zibs }) => mayUseAi(zibs, AiFeature.ExplainPopup),
        opens: true,
        async run(lookup) {
          const selected = lookup.line?.commands.readSelection();
          // Taken before settling, for the popup needs the place where the words were selected at
          // the time of the command.
          const place = getSelection()?.getRangeAt(0).cloneRange();
          await lookup.settle();
          const [note] = lookup.zibs;
          // Without selected words, a note and a place, nothing opens.
          if (!selected || !note || !place) return;
          (await import("./concepts/word_popup.tsx")).explainSelection(selected, note, place);
        },
      },
    },
    aiFlashcards: {
      action: {
        // A line that was just begun is no note yet.
        isOffered: ({ lines, zibs }) => isMagicCopyPasteEnabled() && lines.length > 0 && !isAnyPrivate(zibs),
        async run(lookup) {
          await lookup.settle();
          // Taken out of the lookup after settling, so that lines just begun are among the notes.
          const { zibs, document, isInTitle } = lookup;
          const { makeCardsOfNotes } = await import("./cards/cards_of_notes.ts");
          // From the title, cards are made of all the document's children, and the document goes
          // along. Elsewhere only the notes of the lookup count.
          await (isInTitle && document
            ? makeCardsOfNotes(await document.childrenZibAsync(), { document })
            : makeCardsOfNotes(zibs));
        },
      },
    },
  });
  addSettings({
    pane: "AI",
    paneLook: { name: translate("AI"), icon: SparklesOneIcon, order: 50 },
    isShown: () => backendBaseUrl !== "",
    load: async () => (await import("./switches/ai_settings.tsx")).aiSettings(),
  });
}

/**
 * Answers the function for detaching at once, while the class is still loading. Detaching before
 * it has loaded keeps the element from being attached at all, and detaching later disposes of what
 * was attached.
 */
function attachLater(element: HTMLElement, read: () => ExplainedText): () => void {
  let isOver = false;
  let explained: ExplainedElement | undefined;
  void import("./concepts/explained_text.ts").then(({ ExplainedElement }) => {
    if (!isOver) explained = new ExplainedElement(element, read);
  });
  return () => {
    isOver = true;
    explained?.dispose();
  };
}
