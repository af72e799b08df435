/*
 * Registers what the reader offers to the rest of the client: views for PDFs and articles,
 * passages, additions to the outline, commands, settings, web videos and the import of PDF files.
 * The checks that decide whether something applies, such as `matches`, `pinOf` and `isOffered`,
 * are synchronous and answer from the zib's own data. The work behind them sits in dynamic
 * imports, so a module loads at the first call that needs it and later calls reuse it. A static
 * import of such a module here would pull it into start-up.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { outlineAdditions } from "#client/editor/outline/needs.ts";
import { passages } from "#client/editor/references/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { FileIcon } from "#client/ui/icons/icons.ts";
import { webVideos } from "#client/ui/needs.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";

const { AudioHighlight, HTMLHighlight, Link, PDFHighlight, UploadedFile } = BuiltInPowerupCode;

/** Each with where it names its source. */
const passageKinds = [
  [PDFHighlight, PowerupSlotCodes.PDFHighlight.PdfId],
  [HTMLHighlight, PowerupSlotCodes.HTMLHighlight.HTMLId],
  [AudioHighlight, PowerupSlotCodes.AudioHighlight.AudioId],
] as const;

/**
 * Shared by `open` and `isOffered`, so a new row in `passageKinds` reaches both, and `pinOf` as
 * well.
 */
const isPassage = (zib: ZibObject) => passageKinds.some(([code]) => zib.hasPowerup(code));

/** Called once, at start-up. The reader itself loads with the first source that is shown. */
export function provideReader(): void {
  const find = async (zib: ZibObject) => (await import("./view/find_bar.tsx")).openFindBar(zib);
  sourceViews.add("pdf", {
    matches: (zib, prefix) => !prefix && zib.hasPowerup(UploadedFile),
    View: lazyComponent(async () => (await import("./view/pdf_view.tsx")).PdfView),
    find,
    print: async (zib) => (await import("./view/pdf_view.tsx")).printPagesOfPdf(zib),
    // The arguments pass through untouched, so the default of page 1 stays with `pictureOfPage`.
    pictureOf: async (...page) => (await import("./raster/page_picture.ts")).pictureOfPage(...page),
  });
  // Most links only stand for an address. Those that somebody wants to read are articles.
  sourceViews.add("article", {
    matches: (zib, prefix) =>
      !prefix && zib.getPowerupPropertyBoolean(Link, PowerupSlotCodes.Link.ShouldOpenInTextReader),
    View: lazyComponent(async () => (await import("./web/article_view.tsx")).ArticleView),
    find,
    print: async (zib) => (await import("./web/print_article.ts")).printArticle(zib),
  });
  // `open` answers false for a zib that is no passage, before it loads anything. `showInSource`
  // relies on that answer to go on to citations.
  provide(passages, {
    async open(zib) {
      return isPassage(zib) && (await import("./highlights/open_passage.ts")).openPassage(zib);
    },
    pinOf(zib) {
      // The first matching row wins, so a zib that is both a PDF and an HTML highlight is pinned
      // as a PDF one. The empty list leaves `kind` undefined when no row matches.
      const [kind, sourceSlot] = passageKinds.find(([code]) => zib.hasPowerup(code)) ?? [];
      if (!kind) return undefined;
      const pageNumber = zib.getPowerupPropertyJSON(PDFHighlight, PowerupSlotCodes.PDFHighlight.Data)?.position
        ?.pageNumber;
      // Without a page number the label is left out, but the pin still has its colour and source.
      return {
        page: pageNumber ? translate("Page {{pageNumber, number}}", { pageNumber }) : undefined,
        colour: zib.getHighlightColor() || "Yellow",
        sourceId: zib.getPowerupPropertyReferencedZibId(kind, sourceSlot),
      };
    },
  });
  outlineAdditions.add(
    async (outline) => new (await import("./highlights/highlight_places.ts")).HighlightPlaces(outline),
  );
  // Read once at start-up: a later change of `isPhone` neither adds nor removes the chips.
  if (Env.mobile.mode.isPhone) {
    outlineAdditions.add(async (outline) => new (await import("./sources/source_chips.ts")).SourceChips(outline));
  }
  addCommands({
    addSource: {
      action: {
        opens: true,
        // Without a document nothing happens, and the popup's module isn't loaded either.
        run: async ({ document }) =>
          document && (await import("./sources/add_source.tsx")).openAddSourcePopup(document),
      },
    },
    showInSource: {
      row: {
        name: "Show in Source",
        category: "References, Tags & Portals",
        quickCode: "source",
        when: "onOneLine",
        icon: FileIcon,
        keywords: "citation sentence highlight pdf page where from",
        description: "The words that this card or highlight comes from",
      },
      action: {
        isOffered: ({ zibs: [zib] }) =>
          !!zib &&
          (isPassage(zib) || !!(zib[ZibFieldKeys.SOURCE_SENTENCE_ZIB_ID] ?? zib[ZibFieldKeys.LEARN_PDF_SOURCE_INFO])),
        opens: true,
        // A highlight leads to its own place first. A card that has just one of the two source
        // fields gets false from `open` and goes on to its citation.
        run: async ({ zibs: [zib] }) => {
          if (!zib || (await passages().open(zib))) return;
          await (await import("./highlights/citations.ts")).showSourceOf(zib);
        },
      },
    },
  });
  addSettings({ pane: "Writing", load: async () => (await import("./reader_rows.ts")).readerSettings() });
  provide(webVideos, {
    noteOf: async (...video) => (await import("./sources/video_source.ts")).videoSourceOf(...video),
  });
  importedFileKinds.add({
    getLabel: () => translate("PDF files"),
    endings: [".pdf"],
    makeSource: async (...file) => (await import("./sources/import_pdf.ts")).importPdf(...file),
    findSource: async (...file) => (await import("./sources/import_pdf.ts")).findImportedPdf(...file),
  });
}
