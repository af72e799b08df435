import { PersistedLogs } from "#client/diagnostics/persisted_logs.ts";
import type { CanvasView } from "#client/model/payloads/canvas_view.ts";
import { RichTextMark } from "#client/records/rich_text.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { isDarkMode } from "#client/ui/theme/dark_mode.ts";
import {
  enableDrawingUndoRedoWithTwoOrThreeFingers,
  hasEverConnectedStylusToDrawingCanvas,
  showBoxesInEditorAsOutline,
} from "../drawing_settings.ts";
import type { DrawingItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { boundsOfPages, type DrawingBounds, type DrawingPageInfo, pageRects } from "../items/pages.ts";
import { DCClientPoint, type DCWorkspaceFrameRect, roundCoordinate } from "../items/points.ts";
import type { PdfPages } from "../needs.ts";
import type { PageCanvas, PageCanvasOptions } from "../page_canvas.ts";
import { ItemLayers } from "../render/item_layers.ts";
import { workspaceTransform } from "../render/workspace_transform.ts";
import { DrawingCanvasStore } from "../store/canvas_store.ts";
import { DrawingSaveCoordinator, type DrawingSaveRecord } from "../store/save_coordinator.ts";
import { DrawingUndoRedoModule, type HistoryEvent } from "../store/undo_redo.ts";
import { type DrawingCanvasMode, selectsNothing, type ToolContext, type ToolName } from "../tools/canvas_tool.ts";
import { CanvasClipboard } from "../tools/clipboard.ts";
import { Connectors } from "../tools/connectors.ts";
import { DocumentEmbeds } from "../tools/document_embeds.ts";
import { DrawingEraseMode } from "../tools/eraser_tool.ts";
import { DrawingArrowMode, DrawingShapeMode, DrawingTextMode, type InsertOptions } from "../tools/insert_tools.ts";
import { DrawingMindMapMode, MindMaps } from "../tools/mind_maps.ts";
import { DrawingMoveMode } from "../tools/move_tool.ts";
import { DrawingOcclusionMode } from "../tools/occlusion_tool.ts";
import { DrawingPenMode } from "../tools/pen_tool.ts";
import { DrawingSelectionMode } from "../tools/select_tool.ts";
import { SelectionActions } from "../tools/selection_actions.ts";
import { TextActions } from "../tools/text_actions.ts";
import { ToolSettingsManager } from "../tools/tool_settings.ts";
import { FrameScheduler, type FrameTask } from "./frame_scheduler.ts";
import { InkOverlay } from "./ink_overlay.ts";
import { PageManager } from "./page_manager.ts";
import { PagesView } from "./pages_view.ts";
import { ERASER_BUTTON, PointerInput } from "./pointer_input.ts";
import { SelectionView } from "./selection_view.ts";
import { TextEditing } from "./text_editing.ts";
import { DrawingZoomModule, PAGE_MARGIN } from "./zoom_module.ts";

export interface ControllerOptions extends PageCanvasOptions {
  bounds: DrawingBounds;
  pagesInfo?: readonly DrawingPageInfo[];
  /** Brings what the user has changed to the notes. */
  write(record: DrawingSaveRecord): Promise<void>;
  initialMode?: ToolName;
  /** Where the view begins, when it is not the first time. */
  initialView?: CanvasView;
  /** Files that come from it are named so. */
  getName?(): string;
  /** What its menu begins with. */
  getMenu?(): MenuEntry[];
  /** Shows the items of another canvas, which also saves what is changed here. */
  viewOf?: DrawingCanvasController;
  /** The user can add pages and move them. */
  canChangePages?: boolean;
  /** Parts of it can be covered and become cards. */
  hasOcclusion?: boolean;
  /** At which a page has its size on paper. 1 when not given. */
  naturalZoom?: number;
  /** It lies on a picture, which looks the same in the dark theme. */
  isOnPicture?: boolean;
}

/**
 * One canvas on the page. It makes the parts, tells each when the view, the theme or the size changes, and holds nothing
 * else: items live in the store, the view in the zoom module, a stroke in progress in its tool.
 */
export class DrawingCanvasController implements PageCanvas {
  readonly store: DrawingCanvasStore;
  readonly zoomModule: DrawingZoomModule;
  readonly frameScheduler = new FrameScheduler();
  readonly undoRedo: DrawingUndoRedoModule;
  readonly pageManager: PageManager;
  readonly toolSettingsManager: ToolSettingsManager;
  readonly saveCoordinator: DrawingSaveCoordinator;
  readonly underlay = document.createElement("div");
  readonly overlay = document.createElement("div");
  readonly selectionMode: DrawingSelectionMode;
  readonly selectionActions: SelectionActions;
  readonly textActions: TextActions;
  readonly clipboard: CanvasClipboard;
  readonly mindMaps: MindMaps;
  readonly connectors: Connectors;
  readonly documentEmbeds: DocumentEmbeds;
  readonly textEditing: TextEditing;
  /** A filter of the eraser has kept an item on the canvas. */
  readonly eraserBlocks = new EventHub("DrawingCanvasController.eraserBlocks");
  /** Somebody held a pen for a clean shape that makes none. */
  readonly missedSnaps = new EventHub<"pen" | "highlight">("DrawingCanvasController.missedSnaps");
  readonly modeChanges = new EventHub("DrawingCanvasController.modeChanges");
  /** For whoever opens the canvas to set. */
  whenLoaded: Promise<void> = Promise.resolve();

  private readonly pdfBelow = new ReactiveVar<PdfPages | undefined>(undefined, Object.is, "pdfBelow");
  private readonly mode: ReactiveVar<ToolName>;
  private readonly modes: Partial<Record<ToolName, DrawingCanvasMode>>;
  private readonly textMode: DrawingTextMode;
  private readonly layers: ItemLayers;
  private readonly pagesView: PagesView;
  readonly inkOverlay: InkOverlay;
  /** Other views of the same items. */
  private readonly views = new Set<DrawingCanvasController>();
  private readonly selectionView: SelectionView;
  private readonly pointerInput: PointerInput;
  private readonly resizeObserver: ResizeObserver;
  private readonly stopListening: (() => void)[];
  private transformFrame?: FrameTask;
  private isPlaced = false;
  /** By the last press. */
  private hasEndedWriting = false;
  private modeBeforeSelection: ToolName = "pen";

  constructor(
    readonly element: HTMLElement,
    readonly options: ControllerOptions,
  ) {
    const { knowledgeBaseId, bounds, pagesInfo, readOnly, initialMode = "pen" } = options;
    const { viewOf } = options;
    this.store = viewOf?.store ?? new DrawingCanvasStore(bounds, pagesInfo);
    this.zoomModule = new DrawingZoomModule({
      getBounds: () => this.store.getBounds(),
      getItemBoxes: () => this.store.getItemsArray().map(drawnBox),
      getTopOfItems: () => this.store.getTopOfItems(),
      hasPdf: () => this.pdf !== undefined,
    });
    this.toolSettingsManager = viewOf?.toolSettingsManager ?? new ToolSettingsManager();
    this.undoRedo =
      viewOf?.undoRedo ??
      new DrawingUndoRedoModule(
        this.store,
        (pages) => this.setPages(pages),
        (event) => this.recordHistory(event),
        () => !selectsNothing(this.mode.getNonReactive()),
      );
    this.pageManager = new PageManager({
      store: this.store,
      zoomModule: this.zoomModule,
      undoRedo: this.undoRedo,
      setPages: (pages) => this.setPages(pages),
      removable: (items) => this.removable(items),
    });
    this.saveCoordinator =
      viewOf?.saveCoordinator ??
      new DrawingSaveCoordinator({
        store: this.store,
        write: options.write,
        mustWait: () => [this, ...this.views].some((view) => view.isInUse()),
      });
    viewOf?.views.add(this);
    const isDark = () => Tracker.nonreactive(() => this.isDark());
    const { store, zoomModule, frameScheduler, undoRedo, toolSettingsManager } = this;
    this.inkOverlay = new InkOverlay(zoomModule, viewOf?.inkOverlay);
    const addPage = () => {
      // The button goes with the pages of before, and undo would go on in the notes: a new drawing went with its strokes.
      element.focus({ preventScroll: true });
      this.addPageAtEnd();
    };
    this.pagesView = new PagesView(store, options.canChangePages ? addPage : undefined);
    this.layers = new ItemLayers({ store, zoomModule, frameScheduler, knowledgeBaseId, isDark });
    for (const layer of [this.underlay, this.overlay]) layer.className = "absolute left-0 top-0 origin-top-left";
    element.classList.add("drawing-canvas");
    element.classList.toggle("is-endless", bounds.type === "infinite");
    element.classList.toggle("is-on-picture", options.isOnPicture === true);
    element.append(this.pagesView.element, this.underlay, this.layers.element, this.inkOverlay.element, this.overlay);

    this.selectionView = new SelectionView(zoomModule);
    element.append(this.selectionView.element);
    const { inkOverlay, layers, selectionView: view } = this;
    this.textEditing = new TextEditing({
      ...{ store, undoRedo, layers, knowledgeBaseId, canvas: element },
      isMindMapLine: (itemId) => this.mindMaps.isEdge(itemId),
      onClick: (event) => this.writeBeside(event),
      pasteImage: (image) =>
        void this.clipboard.insertImage(image, zoomModule.getVisibleWorkspaceRect().getCenterPoint()),
    });
    const editText = (item: DrawingItem, at?: DCClientPoint) => {
      if (item.type !== "document_embed") return this.textEditing.edit(item, at);
      if (!item.collapsed && !item.locked) layers.viewOf(item._id)?.embed?.enter(element);
      return true;
    };
    const context: ToolContext = {
      store,
      zoomModule,
      frameScheduler,
      undoRedo,
      toolSettingsManager,
      inkOverlay,
      view,
      isDark,
    };
    this.mindMaps = new MindMaps({
      ...context,
      layers,
      editText,
      isPointerDown: () => this.pointerInput.isAnyPointerDown(),
    });
    const { mindMaps } = this;
    const select = (ids: readonly string[]) => {
      this.setMode("select");
      // A picture may arrive while somebody writes, who has chosen no other tool.
      this.textEditing.takePresses(true);
      store.selectItems(ids);
    };
    this.connectors = new Connectors({ ...context, select, editText });
    this.selectionMode = new DrawingSelectionMode({
      ...context,
      layers,
      editText,
      connectors: this.connectors,
      followersOf: (ids) => mindMaps.followersOf(ids),
      onDragged: (ids) => mindMaps.previewDrop(ids),
      onDropped: (ids) => mindMaps.drop(ids),
    });
    const insertOptions: InsertOptions = {
      ...context,
      editText,
      setTextColor: (color) => this.textEditing.editor?.commands.toggleMark(RichTextMark.TEXT_COLOR, color),
      getItemAtPoint: (point) => this.selectionMode.getItemAtPoint(point),
      select,
      selectionMode: this.selectionMode,
      hasEndedWriting: () => this.hasEndedWriting,
    };
    this.selectionActions = new SelectionActions({
      ...context,
      select,
      removable: (items) => this.removable(items),
      followersOf: (ids) => mindMaps.followersOf(ids),
    });
    this.textActions = new TextActions(this.selectionActions);
    const { selectionActions: actions } = this;
    this.documentEmbeds = new DocumentEmbeds({ ...context, ...options, select });
    const { documentEmbeds } = this;
    this.clipboard = new CanvasClipboard({
      ...context,
      knowledgeBaseId,
      documentId: options.documentId,
      actions,
      documentEmbeds,
      select,
      isMindMapLine: (itemId) => mindMaps.isEdge(itemId),
      overlay: this.overlay,
      save: () => this.saveCoordinator.flushPendingSaveWork(),
    });
    const moveMode = new DrawingMoveMode(context);
    const { missedSnaps, eraserBlocks } = viewOf ?? this;
    this.textMode = new DrawingTextMode(insertOptions);
    this.modes = readOnly
      ? { move: moveMode }
      : {
          select: this.selectionMode,
          text: this.textMode,
          shape: new DrawingShapeMode(insertOptions),
          arrow: new DrawingArrowMode(insertOptions),
          pen: new DrawingPenMode(context, "pen", () => missedSnaps.dispatchEvent("pen")),
          highlight: new DrawingPenMode(context, "highlight", () => missedSnaps.dispatchEvent("highlight")),
          erase: new DrawingEraseMode(
            { ...context, layers },
            () => eraserBlocks.dispatchEvent(),
            ({ zibId }) => (viewOf ?? this).pdf?.hasNotes(zibId) ?? false,
          ),
          mindmap: new DrawingMindMapMode(
            mindMaps,
            this.selectionMode,
            (event) => zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(event)),
            () => this.setMode("select"),
          ),
          ...(options.hasOcclusion && {
            occlusion_box: new DrawingOcclusionMode({ ...insertOptions, select: (ids) => store.selectItems(ids) }),
            occlusion_tape: new DrawingPenMode(context, "occlusion_tape"),
          }),
          move: moveMode,
        };
    this.mode = new ReactiveVar<ToolName>(readOnly ? "move" : initialMode, Object.is, "drawingMode");
    this.showCursor();
    this.pointerInput = new PointerInput({
      element,
      zoomModule,
      frameScheduler,
      onFingerTaps: (fingers) => this.undoByTaps(fingers),
      onPenButton: () => this.togglePenAndSelection(),
      getTarget: (event) => this.targetOf(event),
      onPress: ({ pointerType }) => {
        if (pointerType === "pen" && !hasEverConnectedStylusToDrawingCanvas.getNonReactive())
          void hasEverConnectedStylusToDrawingCanvas.set(true, NOT_FOR_UNDO);
        this.hasEndedWriting = this.textEditing.editor !== undefined;
        element.focus({ preventScroll: true });
      },
      onAllReleased: () => {
        // The other end of the pen has erased.
        if (this.currentMode() !== this.modes.erase) this.modes.erase?.onModeExit?.();
        this.saveCoordinator.flushDeferredSave();
      },
    });
    // Who looks elsewhere may not come back to this window. What fails is tried again.
    const saveNow = () => void this.saveCoordinator.flushPendingSaveWork().catch(() => {});
    addEventListener("blur", saveNow);
    const takeOverScroll = () => zoomModule.takeOverScroll(element);
    element.addEventListener("scroll", takeOverScroll);
    this.resizeObserver = new ResizeObserver(() => this.measure());
    this.resizeObserver.observe(element);
    const theme = Tracker.autorun(() => this.showTheme(), "drawingTheme");
    const covers = Tracker.autorun(
      () => element.classList.toggle("has-open-covers", showBoxesInEditorAsOutline.get()),
      "drawingCovers",
    );
    this.stopListening = [
      zoomModule.moves.addListener(() => this.updateTransforms()),
      zoomModule.rests.addListener(() => {
        this.updateTransforms();
        this.saveCoordinator.flushDeferredSave();
      }),
      store.pageChanges.addListener(() => this.updateTransforms()),
      () => theme.stop(),
      () => covers.stop(),
      () => removeEventListener("blur", saveNow),
      () => element.removeEventListener("scroll", takeOverScroll),
    ];
  }

  /** Resolves when all that was drawn is in the notes. */
  async dispose(): Promise<void> {
    this.textEditing.dispose();
    this.currentMode().onModeExit?.();
    this.pointerInput.dispose();
    this.resizeObserver.disconnect();
    for (const stop of this.stopListening) stop();
    this.selectionMode.dispose();
    this.mindMaps.dispose();
    this.zoomModule.dispose();
    this.layers.dispose();
    this.pagesView.dispose();
    this.frameScheduler.dispose();
    this.element.replaceChildren();
    const { viewOf } = this.options;
    if (viewOf) {
      viewOf.views.delete(this);
      return;
    }
    this.toolSettingsManager.dispose();
    await this.saveCoordinator.flushPendingSaveWork();
  }

  /** All but marked areas whose notes somebody wants to keep. */
  private async removable(items: readonly DrawingItem[]): Promise<readonly DrawingItem[]> {
    const { pdf } = this.options.viewOf ?? this;
    const noteOf = (item: DrawingItem) => (item.type === "pdf_area_highlight" ? [item.zibId] : []);
    const areas = items.flatMap(noteOf);
    const kept = areas.length > 0 ? await pdf?.areasToKeep(areas) : undefined;
    return kept ? items.filter((item) => !noteOf(item).some((zibId) => kept.includes(zibId))) : items;
  }

  private isInUse(): boolean {
    return this.pointerInput.isAnyPointerDown() || this.zoomModule.getScrollOrZoomInteractionActive();
  }

  /** What lies below, on a canvas over a PDF. */
  get pdf(): PdfPages | undefined {
    return this.pdfBelow.getNonReactive();
  }

  set pdf(pdf: PdfPages) {
    this.pdfBelow.set(pdf);
  }

  /** Reactive. A picture keeps its colours in the dark theme, and a PDF has its own: ink goes by the ground on which it lies. */
  isDark(): boolean {
    const { viewOf, isOnPicture } = this.options;
    if (viewOf) return viewOf.isDark();
    return !isOnPicture && (this.pdfBelow.get()?.isDark() ?? isDarkMode());
  }

  private showTheme(): void {
    const isDark = this.isDark();
    // The ground around the pages and the tools stay those of the window.
    const hasOwnTheme = isDark !== isDarkMode();
    for (const { classList } of [this.pagesView.element, this.layers.element]) {
      classList.toggle("dark", hasOwnTheme && isDark);
      classList.toggle("light", hasOwnTheme && !isDark);
    }
    if (this.isPlaced) this.layers.redrawAll();
  }

  /** Reactive. */
  getCurrentMode(): ToolName {
    return this.mode.get();
  }

  setMode(name: ToolName): void {
    if (name === this.mode.getNonReactive() || !this.modes[name]) return;
    this.textEditing.takePresses(name === "text");
    this.currentMode().onModeExit?.();
    this.mode.set(name);
    if (selectsNothing(name)) this.store.selectItems([]);
    this.showCursor();
    this.modeChanges.dispatchEvent();
  }

  /** For a feature that brings a tool of its own. */
  addMode(name: ToolName, mode: DrawingCanvasMode): void {
    this.modes[name] = mode;
  }

  canUse(name: ToolName): boolean {
    return this.modes[name] !== undefined;
  }

  getNewItemId(): string {
    return generateId();
  }

  showAsOff(coverIds: ReadonlySet<string>): void {
    this.layers.showAsOff(coverIds);
  }

  getDrawingItemsSortedByZIndex(): readonly DrawingItem[] {
    return this.store.getItemsSortedByZIndex();
  }

  getBoundedPagesWorkspaceFrameRects(): readonly DCWorkspaceFrameRect[] {
    return pageRects(this.store.getPagesInfo());
  }

  /** The canvas is then as large as its pages. */
  setPages(pagesInfo: readonly DrawingPageInfo[]): void {
    this.layOutPages(pagesInfo);
    this.saveCoordinator.markPagesChanged();
  }

  /** Pages as they are stored. Those that the user has changed here, and that are not written yet, stay. */
  showPages(pagesInfo: readonly DrawingPageInfo[]): void {
    if (this.saveCoordinator.hasUnsavedPages()) return;
    this.layOutPages(pagesInfo);
    this.undoRedo.acceptPages();
  }

  private layOutPages(pagesInfo: readonly DrawingPageInfo[]): void {
    const change = () => {
      this.store.setPagesInfo(pagesInfo);
      if (pagesInfo.length > 0) this.store.setBounds(boundsOfPages(pagesInfo));
    };
    const { viewOf = this } = this.options;
    [viewOf, ...viewOf.views].reduce((run, view) => () => view.keepingView(run), change)();
  }

  /** Answers whether the key was for the canvas. */
  onKeyDown(event: KeyboardEvent): boolean {
    return (
      this.currentMode().onKeyDown?.(event) ||
      this.mindMaps.onKeyDown(event) ||
      this.textEditing.onKeyDown(event) ||
      this.selectionActions.onKeyDown(event)
    );
  }

  private recordHistory({ name, ...depths }: HistoryEvent): void {
    PersistedLogs.addPersistedLog("drawing_history", name, {
      documentId: this.options.documentId ?? null,
      ...depths,
      itemCount: this.store.size,
      mode: this.mode.getNonReactive(),
    });
  }

  addPageAtEnd(): void {
    this.pageManager.insertPage("below", this.pageManager.getPageCount() - 1);
  }

  private undoByTaps(fingers: number): void {
    if (this.options.readOnly || !enableDrawingUndoRedoWithTwoOrThreeFingers.getNonReactive()) return;
    if (fingers !== 2 && fingers !== 3) return;
    toast.info(fingers === 2 ? translate("Undo") : translate("Redo"));
    void (fingers === 2 ? this.undoRedo.undo() : this.undoRedo.redo());
  }

  /** From any tool to the selection, and back to that tool. */
  private togglePenAndSelection(): void {
    const mode = this.mode.getNonReactive();
    if (mode !== "select") this.modeBeforeSelection = mode;
    this.setMode(mode === "select" ? this.modeBeforeSelection : "select");
  }

  private targetOf(event: PointerEvent): DrawingCanvasMode {
    if (event.button === ERASER_BUTTON && this.modes.erase) return this.modes.erase;
    const mode = this.currentMode();
    // Whoever has just written means the next text. The dots lead on from the one before.
    const isOnDot = () => this.selectionView.spotAt(DCClientPoint.fromEvent(event)) !== undefined;
    if (mode === this.modes.text && this.hasEndedWriting && !isOnDot()) return mode;
    // What is selected can be sized with any tool in hand. That for covers knows when the next cover is meant.
    return mode !== this.modes.occlusion_box && this.selectionMode.isOnHandle(event) ? this.selectionMode : mode;
  }

  /** The box of a text is wider than its words. With the tool for texts in hand, a click beside them begins the next one. */
  private writeBeside(event: MouseEvent): void {
    const { selectionMode, store, textEditing, zoomModule } = this;
    const at = DCClientPoint.fromEvent(event);
    const point = zoomModule.clientToWorkspacePoint(at);
    const edited = store.getItem(textEditing.editedId.getNonReactive() ?? "");
    // A drag from there selects words.
    const isClick = getSelection()?.isCollapsed === true;
    if (!isClick || this.currentMode() !== this.modes.text || edited?.type !== "text") return;
    if (selectionMode.getWordsAtPoint(point)?._id === edited._id) return;
    textEditing.finish();
    this.textMode.write(point, at);
  }

  private currentMode(): DrawingCanvasMode {
    return this.modes[this.mode.getNonReactive()]!;
  }

  /** That of the tool, unless something lies there that has its own. */
  showCursor(cursor = this.currentMode().getCursor()): void {
    this.element.style.cursor = cursor;
  }

  private measure(): void {
    // Hidden, as below another tab: the view stays what it was.
    if (this.element.clientWidth === 0 || this.element.clientHeight === 0) return;
    this.keepingView(() => this.zoomModule.updateCanvasSize(this.element));
    this.inkOverlay.updateSize();
    if (!this.isPlaced) this.placeFirst();
    this.updateTransforms();
  }

  /** What was at the upper edge is there again. Pages that were seen in their whole width still are. */
  private keepingView(change: () => void): void {
    const { zoomModule, isPlaced } = this;
    const { x, y } = zoomModule.getVisibleWorkspaceRect();
    const wasFitted = this.isFitted();
    change();
    if (!isPlaced) return;
    if (wasFitted) zoomModule.setZoomLevel(this.fittingZoom());
    zoomModule.alignTopLeftOfCanvasToWorkspacePoint({ x: wasFitted ? zoomModule.getVisibleWorkspaceRect().x : x, y });
  }

  /** As it was left, else a page in its own size, or smaller where it would not fit, with a little ground above it. */
  private placeFirst(): void {
    const { zoomModule } = this;
    const bounds = this.store.getBounds();
    this.isPlaced = true;
    const { initialView } = this.options;
    if (initialView) {
      const { zoomLevel, isFitted: wasFitted } = initialView;
      // Another window may have been wider.
      const isSmall = zoomLevel <= (this.options.naturalZoom ?? 1);
      const fitting = this.fittingZoom();
      const zoomOfPages = wasFitted ? fitting : isSmall ? Math.min(zoomLevel, fitting) : zoomLevel;
      // Nothing has to fit on a canvas without end.
      zoomModule.setZoomLevel(bounds.type === "infinite" ? zoomLevel : zoomOfPages);
      zoomModule.alignTopLeftOfCanvasToWorkspacePoint(initialView);
      return;
    }
    if (bounds.type === "infinite") return;
    zoomModule.setZoomLevel(this.fittingZoom());
    zoomModule.alignTopLeftOfCanvasToWorkspacePoint({
      x: zoomModule.getVisibleWorkspaceRect().x,
      y: (bounds.y ?? 0) - PAGE_MARGIN / zoomModule.zoomLevel,
    });
  }

  /** Nothing before it was shown. */
  getView(): CanvasView | undefined {
    if (!this.isPlaced) return undefined;
    const { x, y } = this.zoomModule.getVisibleWorkspaceRect();
    return {
      x: roundCoordinate(x),
      y: roundCoordinate(y),
      zoomLevel: roundCoordinate(this.zoomModule.zoomLevel),
      isFitted: this.isFitted(),
    };
  }

  private isFitted(): boolean {
    // In a narrow window it would be smaller than a canvas can get.
    return Math.abs(this.zoomModule.zoomLevel - this.zoomModule.boundZoomLevel(this.fittingZoom())) < 0.001;
  }

  /** At which a page is seen in its whole width, and no larger than it is. */
  private fittingZoom(): number {
    const bounds = this.store.getBounds();
    if (bounds.type === "infinite") return 1;
    return Math.min(this.options.naturalZoom ?? 1, (this.zoomModule.canvasWidth - 2 * PAGE_MARGIN) / bounds.width);
  }

  private updateTransforms(): void {
    this.transformFrame ??= this.frameScheduler.write(() => {
      this.transformFrame = undefined;
      const transform = workspaceTransform(this.zoomModule);
      for (const layer of [this.pagesView.element, this.underlay, this.overlay]) layer.style.transform = transform;
      this.pagesView.element.style.setProperty("--zoom", `${this.zoomModule.zoomLevel}`);
      this.layers.place();
      this.selectionView.place();
    });
  }
}
