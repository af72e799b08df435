/*
 * Registers what drawing offers in the registries and services of the app: a view for drawings,
 * two kinds of new document, a command, settings, and the editors and covers of pictures. The work
 * itself lies in modules that a dynamic import loads when an entry is used, so that start-up does
 * not wait for them. A module that has been loaded is kept by the platform, and later calls get
 * the same one.
 */
import { seenImages } from "#client/ai_calls/needs.ts";
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { pictureEditors } from "#client/editor/images/needs.ts";
import { itemDrawings } from "#client/editor/line/needs.ts";
import { drawWhenLoaded } from "#client/editor/line/view/loaded_drawing.ts";
import { clozeOrderForImageElement } from "#client/model/rich_text/clozes.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { type ImageElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { DrawingPenIcon, DrawingShapesIcon } from "#client/ui/icons/icons.ts";
import { newDocumentKinds } from "#client/ui/registries/new_document_kinds.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { provide } from "#libs/shared/service.ts";
import type { FirstTool } from "./occlusion/occlusion_popup.tsx";

/** Called once, at start-up. The canvas itself loads when one is shown. */
export function provideDrawing(): void {
  sourceViews.add("handwritten", {
    // With a prefix this view does not apply, even to a drawing.
    matches: (zib, prefix) => !prefix && zib.isDrawing(),
    View: lazyComponent(async () => (await import("./hosts/document_canvas.tsx")).DocumentDrawingCanvas),
    print: async (zib) => (await import("./hosts/document_canvas.tsx")).printDocumentCanvas(zib),
  });
  newDocumentKinds.add({
    getLabel: () => translate("New drawing"),
    icon: DrawingPenIcon,
    create: async () => (await import("./hosts/new_drawing.ts")).createDrawing(),
  });
  newDocumentKinds.add({
    getLabel: () => translate("New whiteboard"),
    icon: DrawingShapesIcon,
    create: async () => (await import("./hosts/new_drawing.ts")).createDrawing({ isInfinite: true }),
  });
  addCommands({
    drawing: {
      action: {
        opens: true,
        run: async (lookup) => (await import("./hosts/new_inline_drawing.ts")).insertDrawing(lookup),
      },
    },
  });
  addSettings({ pane: "Writing", load: async () => (await import("./drawing_settings.ts")).drawingSettings() });
  // Spreads what was provided before, so that other kinds of item keep their drawings.
  provide(itemDrawings, { ...itemDrawings(), [RichTextElementKind.DRAWING]: drawInlineDrawing });
  provide(seenImages, {
    fileOf: async (...image) => (await (await import("./occlusion/image_ink.ts")).seenImage(...image))?.file,
  });
  provide(pictureEditors, {
    drawCovers(host, image, gone) {
      // Most images have none, and need no code for it.
      const hadCovers = host.querySelector(":scope > .line-covers") !== null;
      const { items = [], itemZibIds = [] } = image.drawingData ?? {};
      const isDrawnOn = clozeOrderForImageElement(image).length + items.length + itemZibIds.length > 0;
      // When an image has lost its last item but its covers still stand in the host, it goes on to
      // drawLineCovers; returning here would leave them standing.
      if (!hadCovers && !isDrawnOn) return;
      // The signal may be aborted while the module loads, so it is checked after that.
      void import("./occlusion/line_covers.ts").then(
        ({ drawLineCovers }) => gone.aborted || drawLineCovers(host, image, gone),
      );
    },
    coversOf: async (card) => (await import("./occlusion/areas.ts")).coversOfCard(card),
    coveredPage: async (card) => (await import("./occlusion/page_part.ts")).coveredPage(card),
    // Hands out the whole module, for the caller to pick from.
    ink: () => import("./occlusion/image_ink.ts"),
    drawnDocument: async (zib) => (await import("./occlusion/page_part.ts")).drawnDocument(zib),
    CoveredPicture: lazyComponent(async () => (await import("./occlusion/covered_picture.tsx")).CoveredPicture, null),
    CoveredDrawing: lazyComponent(async () => (await import("./occlusion/covered_drawing.tsx")).CoveredDrawing, null),
    // Looks in the current knowledge base and quietly does nothing when the document is not found;
    // showDrawing gets the knowledge base from its caller instead.
    async editDrawing(zibId, drawing, numBefore) {
      const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
      if (!zib) return;
      await (await import("./hosts/popup_canvas.tsx")).editLinkedDrawing(zib, drawing, numBefore);
    },
    async showDrawing(zibId, drawing, knowledgeBaseId) {
      const zib = await getZibCollection(knowledgeBaseId).findOneAsync(zibId);
      if (zib) (await import("./hosts/popup_canvas.tsx")).showLinkedDrawing(zib, drawing);
    },
    coverImage: openImage("occlusion_box"),
    drawOnImage: openImage("pen"),
    cropImage: openImage("crop"),
  });
}

/**
 * Makes an opener with a fixed tool. Knowledge base and document are looked up at the call, not at
 * start-up, so a switch in between is followed.
 */
function openImage(tool: FirstTool) {
  return async (zibId: string, image: ImageElement, numBefore?: number) => {
    const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
    if (zib) await (await import("./occlusion/occlusion_popup.tsx")).openImagePopup(zib, image, tool, numBefore);
  };
}

/**
 * This const has no value until the module has run to its end, yet provideDrawing above reads it:
 * that function must be called after this module has loaded, not while it is loading.
 */
const drawInlineDrawing = drawWhenLoaded(async () => (await import("./hosts/inline_drawing.ts")).InlineDrawing);
