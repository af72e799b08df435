import { translate } from "#client/runtime/translate.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { DrawingPenIcon } from "#client/ui/icons/icons.ts";
import { newDocumentKinds } from "#client/ui/registries/new_document_kinds.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";

/** Called once, at start-up. The canvas itself loads when one is shown. */
export function provideDrawing(): void {
  sourceViews.add("handwritten", {
    matches: (zib) => zib.isDrawing(),
    View: lazyComponent(async () => (await import("./hosts/document_canvas.tsx")).DocumentDrawingCanvas),
  });
  newDocumentKinds.add({
    getLabel: () => translate("New drawing"),
    icon: DrawingPenIcon,
    create: async () => (await import("./hosts/new_drawing.ts")).createDrawing(),
  });
}
