/*
 * Connects outlines with the rest of the client: it provides implementations for services declared
 * elsewhere and registers what is to be added to an outline. Additions are functions that take the
 * outline, and some of them load their module only when they run. Settings are handed over as
 * functions too, so they are read at the time of use.
 */
import { registerEditorDebugSnapshot } from "#client/diagnostics/debug_report/editor_snapshots.ts";
import { nameOfStoredFile } from "#client/model/files/stored_files.ts";
import { openLines } from "#client/model/lines/needs.ts";
import { outlineViews, richTextParser, undoFocus } from "#client/model/needs.ts";
import { storedFiles } from "#client/model/payloads/needs.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { withoutListSigns } from "../clipboard/pasted_words.ts";
import { drawFormula } from "../formulas/draw_formula.ts";
import { copyImagesAlong } from "../images/copied_images.ts";
import { drawImage } from "../images/draw_image.ts";
import { copiedImages, itemDrawings, pastedWords } from "../line/needs.ts";
import { completeZibText, replaceZibText } from "../line/zib_text_cache.ts";
import { notePreview } from "../references/needs.ts";
import { DuplicateBadge } from "./badges/duplicate_badge.ts";
import { ReferenceBadges } from "./badges/reference_badges.ts";
import { undoFocusOfOutlines } from "./editing/undo_focus.ts";
import { handleGlobalKeydown } from "./keyboard/page_keys.ts";
import { outlineAdditions, outlineSettings } from "./needs.ts";
import { provideLineTexts } from "./notes/zib_notes.ts";
import { leaveCutOf } from "./pasting/line_clipboard.ts";
import { waitingCut } from "./pasting/waiting_cut.ts";
import { lineFilters } from "./tree/filtered_lines.ts";

/** What outlines do for the folders below, and what they need of the user's settings. */
export function provideOutline(): void {
  provideLineTexts();
  // Where there is no document the listeners are left out, and the services below are provided all
  // the same. Clearing the waiting cut listens in the capture phase, so it runs before handlers on
  // elements further down mark a new one.
  if (typeof document !== "undefined") {
    document.addEventListener("keydown", handleGlobalKeydown);
    // The clipboard holds something else from now on. Lines that are cut mark themselves afterwards.
    for (const type of ["copy", "cut"]) document.addEventListener(type, () => waitingCut.clear(), true);
  }
  // Callers hold a Zib, while the text functions go by its id. Renaming a reference from its menu
  // arrives here through rewrite.
  provide(openLines, {
    rewrite: (zib, change) => replaceZibText(zib._id, change),
    complete: (zib, change) => completeZibText(zib._id, change),
  });
  provide(undoFocus, undoFocusOfOutlines);
  provide(outlineViews, { filteredView: (contextId) => lineFilters.get(contextId), isPracticeQueue: () => false });
  // The parser is fetched at the first load; later calls get the same module again.
  provide(richTextParser, { load: async () => (await import("../clipboard/rich_text_parser.ts")).richTextParser });
  provide(notePreview, {
    show: async (...reference) => (await import("./view/note_preview.tsx")).showReferencedNote(...reference),
  });
  outlineAdditions.add((outline) => new ReferenceBadges(outline));
  outlineAdditions.add((outline) => new DuplicateBadge(outline));
  // What the registration returns becomes the addition's dispose, which ties the snapshot to the
  // life of its outline. The figures are read whenever a snapshot is taken, not now. They are
  // sizes, counts and a flag, without any text of the notes. Lines counts the nodes of the tree,
  // mountedLines the direct children of the outline's element.
  outlineAdditions.add(({ controller, view }) => ({
    dispose: registerEditorDebugSnapshot(() => ({
      lines: controller.tree.nodesAsList.length,
      mountedLines: view.element.childElementCount,
      width: view.element.clientWidth,
      scrollTop: Math.round(view.scroller.scrollTop),
      scrollHeight: view.scroller.scrollHeight,
      hasFocus: view.element.contains(document.activeElement),
    })),
  }));
  // From here on an addition answers with a promise, so an outline exists for a while before these
  // are in place and must work without them.
  outlineAdditions.add(async (outline) => new (await import("./badges/todo_dates.ts")).TodoDates(outline));
  outlineAdditions.add(async (outline) => new (await import("./search_portals.ts")).SearchPortals(outline));
  outlineAdditions.add(async (outline) => new (await import("./badges/card_frame.ts")).CardFrame(outline));
  outlineAdditions.add(async (outline) => new (await import("./badges/side_images.ts")).SideImages(outline));
  outlineAdditions.add(async (outline) => new (await import("./badges/unasked_clozes.ts")).UnaskedClozes(outline));
  // Decided once, when this function runs. On other devices these two modules are not loaded from
  // here.
  if (Env.mobile.isPhoneOrTablet) {
    outlineAdditions.add(async (outline) => new (await import("./choosing/line_choosing.ts")).LineChoosing(outline));
    outlineAdditions.add(async (outline) => new (await import("./view/line_shifting.ts")).LineShifting(outline));
  }
  // The copying is not waited for: the caller goes on at once and learns nothing of its result.
  provide(copiedImages, { copyAlong: (data) => void copyImagesAlong(data) });
  provide(pastedWords, {
    take(paste) {
      // This comes first, so that it sees the paste as it arrived, before the list signs are taken
      // off.
      leaveCutOf(paste);
      return withoutListSigns(paste);
    },
  });
  provide(storedFiles, { nameOfUrl: nameOfStoredFile });
  // The drawings provided so far are read before they are replaced, and are carried over. Images
  // and formulas stand after the spread, so they win over earlier entries of the same kind; placed
  // before it, they could be overridden.
  provide(itemDrawings, {
    ...itemDrawings(),
    [RichTextElementKind.IMAGE]: drawImage,
    [RichTextElementKind.LATEX]: drawFormula,
  });
  provide(outlineSettings, {
    splitsOnlyWithAlt: () => editingSettings.altEnterToSplit.get(),
    logsTyping: () => editingSettings.enableZibDebuggingLogs.getNonReactive(),
    clozeSigns: {
      usesBracketForCloze: () => editingSettings.useBracketForCloze.getNonReactive(),
      // The setting says that flashcards are on and the question is whether cards are forbidden,
      // hence the negation: true in the settings gives false here.
      dontAllowCards: () => !editingSettings.enableFlashcardFeatures.getNonReactive(),
      isBracketForTags: () => editingSettings.swapRefAndTag.getNonReactive(),
    },
    outdentsWithFollowing: () => editingSettings.enableGoogleDocsStyleOutdenting.get(),
  });
}
