/*
 * Builds the entries of the canvas menus as plain data: for a selection, for a bare place and for
 * the toolbar. State is read from the controller while the list is built, so labels, ticks and
 * disabled entries show that moment, and a menu has to be built anew when it opens. The actions
 * hand the work to the controller's parts. Adding an image or a document is shared by the last two
 * menus, which differ in the point they pass along.
 */
import { askForImages } from "#client/editor/images/image_question.tsx";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { askForNote } from "#client/editor/query_builder/note_question.tsx";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { exportCanvas } from "../export/export_canvas.ts";
import { exportPagesAsPdf, printCanvas } from "../export/print_canvas.ts";
import { hasOwnRoute } from "../items/arrow_handles.ts";
import type { Point } from "../items/points.ts";

/** For the selected items. */
export function selectionMenuEntries(controller: DrawingCanvasController): MenuEntry[] {
  // Expects a selection. With an empty one the list still comes back, without the entries for
  // groups, documents and arrows.
  const { selectionActions: actions, clipboard } = controller;
  const { items } = actions;
  // The first item matters just for the document entries, and those ask as well that it is the
  // sole one selected.
  const [item] = items;
  // One arrow among other items is enough for the arrow entries to appear, so a mixed selection
  // can offer them beside Group.
  const arrows = items.filter((each) => each.type === "arrow");
  return [
    { label: translate("Cut"), shortcut: "Mod+X", action: () => void clipboard.cut() },
    { label: translate("Copy"), shortcut: "Mod+C", action: () => void clipboard.copy() },
    { label: translate("Duplicate"), shortcut: "Mod+D", action: () => actions.duplicate() },
    ...(items.length > 1 ? [{ label: translate("Group"), shortcut: "Mod+G", action: () => actions.group() }] : []),
    "divider",
    ...(item?.type === "document_embed" && items.length === 1
      ? [
          { label: translate("Open document"), action: () => void openDocument(item.zibId) },
          {
            label: item.collapsed ? translate("Show text") : translate("Show title only"),
            // Opening a collapsed embed writes `undefined` instead of `false`, so the field is
            // either `true` or has no value. Which way it goes was settled when the menu was
            // built, together with the label, so the two can't disagree.
            action: () => actions.change(() => ({ collapsed: item.collapsed ? undefined : true })),
          },
          "divider" as const,
        ]
      : []),
    ...(arrows.length > 0
      ? [
          { label: translate("Straight arrow"), action: () => actions.setArrowShape("straight") },
          { label: translate("Curved arrow"), action: () => actions.setArrowShape("curve") },
          { label: translate("Arrow with corners"), action: () => actions.setArrowShape("corner") },
          ...(arrows.some(hasOwnRoute)
            ? [
                {
                  label: translate("Reset route"),
                  // Offered as soon as one of the selected arrows has a route of its own. The
                  // action names no arrows: it is left to the selection actions to find them.
                  action: () => actions.resetRoutes(),
                  dataTest: "Reset Arrow Route",
                },
              ]
            : []),
          "divider" as const,
        ]
      : []),
    {
      label: translate("Bring to front"),
      shortcut: keyHintOf("ArrangeBringToFront"),
      action: () => actions.arrange("front"),
    },
    {
      label: translate("Bring forward"),
      shortcut: keyHintOf("ArrangeBringForward"),
      action: () => actions.arrange("forward"),
    },
    {
      label: translate("Send backward"),
      shortcut: keyHintOf("ArrangeSendBackward"),
      action: () => actions.arrange("backward"),
    },
    {
      label: translate("Send to back"),
      shortcut: keyHintOf("ArrangeSendToBack"),
      action: () => actions.arrange("back"),
    },
    "divider",
    { label: translate("Delete"), shortcut: "Delete", action: () => void actions.remove() },
  ];
}

/** For a place where nothing is selected. */
export function backgroundMenuEntries(controller: DrawingCanvasController, at: Point): MenuEntry[] {
  // The point is fixed when the list is built. Pasting and adding use it even if the pointer has
  // moved on since, or a question was answered in between.
  const { selectionActions: actions, clipboard, zoomModule } = controller;
  return [
    { label: translate("Paste"), shortcut: "Mod+V", action: () => void clipboard.paste(at) },
    { label: translate("Select all"), shortcut: "Mod+A", action: () => actions.selectAll() },
    { label: translate("Select what is in view"), action: () => actions.selectAllVisible() },
    ...addingEntries(controller, at),
    "divider",
    { label: translate("Zoom to fit"), action: () => void zoomModule.zoomToFit() },
  ];
}

/**
 * Both entries first ask and then insert at the point given beforehand. Giving up the question
 * leaves the canvas as it was.
 */
function addingEntries({ clipboard, documentEmbeds }: DrawingCanvasController, at: Point): MenuEntry[] {
  // Turns a click into a rectangle without size for the question to open beside: a click at 200,
  // 90 gives x 200, y 90, width 0 and height 0. If the menu passes no event, both coordinates are
  // undefined, and `DOMRect` takes 0 for them, the top left corner of the window.
  const placeOf = (event?: { clientX: number; clientY: number }) => new DOMRect(event?.clientX, event?.clientY);
  return [
    {
      label: translate("Add image…"),
      // The menu's event is optional and serves just to place the question. Where the images land
      // is decided by `at`, which is a point of the canvas and not of the window.
      action: async (event) => {
        const chosen = await askForImages(placeOf(event), { hasNoCredits: true });
        if (chosen) await clipboard.insertChosenImages(chosen, at);
      },
    },
    {
      label: translate("Add document…"),
      // An answer without an id means that no document was chosen, so nothing is inserted.
      action: async (event) => {
        const zibId = await askForNote(translate("Find document"), placeOf(event));
        if (zibId) documentEmbeds.insert(zibId, at);
      },
    },
  ];
}

/**
 * The lookup is asynchronous and may find nothing, for which the optional call stands: the menu
 * entry then has no effect.
 */
async function openDocument(zibId: string): Promise<void> {
  const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
  await zib?.zoomIntoZib();
}

/** Behind the last button of the toolbar. */
export function canvasMenuEntries(controller: DrawingCanvasController): MenuEntry[] {
  // Page numbers count from zero and are read once, so the entries that pass `page` on mean the
  // page that was in view when the menu was built, even if the view moves before the click. With
  // three pages, page 0 can't move up and page 2 can't move down, as 2 is 3 - 1. With a single
  // page both are disabled, and so is Delete page.
  const { pageManager, zoomModule } = controller;
  // A canvas without pages gets no Page submenu, and its PDF entry is named differently.
  const hasPages = pageManager.getPageCount() > 0;
  const page = pageManager.getCurrentVisiblePageIndex();
  const background = pageManager.getPageBackground(page);
  // What lies on a page goes where it goes: all of it has to be there.
  const onceLoaded = (change: () => void) => () => void controller.whenLoaded.then(change);
  // The host's own entries come first. Without `getMenu` the list simply starts with the next
  // group.
  return [
    ...(controller.options.getMenu?.() ?? []),
    ...(hasPages && controller.options.canChangePages
      ? [
          {
            label: translate("Page"),
            options: [
              { label: translate("Add page below"), action: onceLoaded(() => pageManager.insertPage("below", page)) },
              { label: translate("Add page above"), action: onceLoaded(() => pageManager.insertPage("above", page)) },
              { label: translate("Duplicate page"), action: onceLoaded(() => pageManager.copyCurrentPage()) },
              {
                label: translate("Move page up"),
                disabled: page === 0,
                action: onceLoaded(() => pageManager.reorderPages(page, page - 1)),
              },
              {
                label: translate("Move page down"),
                disabled: page === pageManager.getPageCount() - 1,
                action: onceLoaded(() => pageManager.reorderPages(page, page + 1)),
              },
              {
                label: translate("Background"),
                options: (["blank", "lines", "grid", "dots"] as const).map((name) => ({
                  label: {
                    blank: translate("Blank"),
                    lines: translate("Lines"),
                    grid: translate("Grid"),
                    dots: translate("Dots"),
                  }[name],
                  isSelected: background === name,
                  // The one page entry that runs at once. The others change pages together with
                  // what lies on them and wait for `whenLoaded`; a background doesn't depend on
                  // those items.
                  action: () => pageManager.setPageBackground(page, name),
                })),
              },
              { label: translate("Clear page"), action: onceLoaded(() => pageManager.clearCurrentPage(page)) },
              {
                label: translate("Delete page"),
                disabled: pageManager.getPageCount() === 1,
                action: onceLoaded(() => pageManager.deletePage(page)),
              },
            ],
          },
        ]
      : []),
    // For who has no right button to open the menu of a place.
    ...addingEntries(controller, zoomModule.getVisibleWorkspaceRect().getCenterPoint()),
    "divider",
    { label: translate("Zoom in"), shortcut: "Mod++", action: () => zoomModule.zoomIn() },
    { label: translate("Zoom out"), shortcut: "Mod+-", action: () => zoomModule.zoomOut() },
    { label: translate("Zoom to fit"), action: () => void zoomModule.zoomToFit() },
    "divider",
    { label: translate("Print"), action: () => void printCanvas(controller) },
    {
      label: translate("Export"),
      options: [
        {
          label: hasPages ? translate("All pages as PDF") : translate("Everything as PDF"),
          // The same call serves canvases with and without pages. Just the label tells them apart.
          action: () => void exportPagesAsPdf(controller),
        },
        { label: translate("Page as PNG"), action: () => void exportCanvas(controller, "page", "png") },
        { label: translate("Page as SVG"), action: () => void exportCanvas(controller, "page", "svg") },
        { label: translate("Visible part as PNG"), action: () => void exportCanvas(controller, "view", "png") },
        { label: translate("Everything as SVG"), action: () => void exportCanvas(controller, "everything", "svg") },
        { label: translate("Everything as PNG"), action: () => void exportCanvas(controller, "everything", "png") },
      ],
    },
  ];
}
