import { passages } from "#client/editor/references/needs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { provide } from "#libs/shared/service.ts";

const { PDFHighlight, UploadedFile } = BuiltInPowerupCode;

/** Called once, at start-up. The reader itself loads with the first source that is shown. */
export function provideReader(): void {
  sourceViews.add("pdf", {
    matches: (zib, prefix) => !prefix && zib.hasPowerup(UploadedFile),
    View: lazyComponent(async () => (await import("./view/pdf_view.tsx")).PdfView),
  });
  provide(passages, {
    async open(zib) {
      if (!zib.hasPowerup(PDFHighlight)) return false;
      return (await import("./highlights/open_passage.ts")).openPassage(zib);
    },
  });
  importedFileKinds.add({
    getLabel: () => translate("PDF files"),
    endings: [".pdf"],
    open: async (files) => (await import("./sources/import_pdfs.ts")).importPdfs(files),
  });
}
