/*
 * Connects the page with the worker that paints the graph. Data, settings, look and view go out as
 * messages; graphs, pictures and wishes for names come back. Between two pictures the last bitmap
 * is moved and scaled by CSS to fit the camera, so panning and zooming need not wait for the
 * worker. Input changes the camera or the press and asks for a frame, and `draw` does the rest in
 * a fixed order: move the camera, tell the worker, place the picture, fade, draw the highlight. A
 * vertex is an index into the current graph only, while number ids outlast a change of graph.
 */
import fontAddress from "@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?url";
import type { GraphViewData } from "#client/storage/tinygraph/queries/graph_view.ts";
import { capAt, GraphCamera, LEAST_ZOOM, MOST_ZOOM, magnitude, type Point } from "./graph_camera.ts";
import type { GraphSettings } from "./graph_settings.ts";
import { GraphTitles } from "./graph_titles.ts";
import { drawHighlight, type Highlight, MOST_NAMES } from "./highlight.ts";
import type { GraphLook, PageMessage, Picture, SceneGraph, WorkerMessage } from "./scene/messages.ts";
import { scaleOfDots } from "./vertex_looks.ts";

/** What a pointer does to the graph besides moving it. */
export interface GraphActions {
  /**
   * Called when a note was pressed and let go without a drag.
   */
  open(numberId: number, event: MouseEvent): void;
  openMenu(numberId: number, event: MouseEvent): void;
  /** The right button on the empty ground. */
  refuseNewNote(): void;
  /** Ctrl and a press on a note, as if to draw a link. */
  refuseNewLink(): void;
  /**
   * Alt and a press on a note.
   */
  toggleExpand(numberId: number): void;
  /** Lines of an outline were dragged to this place on the plane. */
  addDraggedLines(place: Point): void;
  /** After notes or links were chosen anew. */
  onGraph(graph: SceneGraph): void;
}

export interface GraphRendererOptions {
  container: HTMLElement;
  knowledgeBaseId: string;
  data: GraphViewData;
  /** The number id of the note that the graph was opened from. */
  centerNodeId: number;
  /**
   * Replaced by `setLook`, so it is read from the options at each drawing.
   */
  look: GraphLook;
  /** In pixels, at the right. */
  coveredWidth(): number;
  actions: GraphActions;
}

/**
 * From full to faded takes three frames: 1, 0.7, 0.4, 0.1.
 */
const FADING_A_FRAME = 0.3;
const FADED = 0.1;
/** In pixels around a dot that is hard to hit. */
const NEAR = 6;
/**
 * In pixels of the last pointer movement divided by 15, as is the limit below.
 */
const MOST_THROW = 6;
/** A slower release pins the note where it is. */
const LEAST_THROW = 3;
/** In pixels: names stand below the middle of their notes. */
const HALF_OF_NAME = 60;
/** The first view has room for at least so many notes to each side. */
const LEAST_ROOM = 4;
/**
 * In pixels from where the press began; only beyond this does it count as a drag.
 */
const MOVED = 3;
/** Of the view that the whole graph takes when one is as far away as can be. */
const SMALLEST_SHARE = 0.6;

interface Press {
  at: Point;
  /**
   * Undefined when the press is on the empty ground, where dragging pans the view.
   */
  vertex?: number;
  /**
   * Stays true once set: coming back to the starting point does not make a click of a drag.
   */
  hasMoved: boolean;
  throwVelocity: Point;
}

/**
 * Shows the last picture that the worker has drawn where somebody looks now, and answers the pointer at once: what is pointed
 * at or held stands on a canvas of its own above.
 */
export class GraphRenderer {
  readonly camera = new GraphCamera();
  /**
   * Missing until the worker has sent the first one. Methods that use `graph!` must not be called
   * before that.
   */
  graph?: SceneGraph;
  private readonly worker: Worker;
  private readonly titles: GraphTitles;
  private readonly picture = document.createElement("canvas");
  private readonly above = document.createElement("canvas");
  /**
   * This kind of context takes over a bitmap instead of drawing a copy of it.
   */
  private readonly pictureContext = this.picture.getContext("bitmaprenderer")!;
  private readonly resizing = new ResizeObserver(() => {
    if (this.isUntouched && this.graph) this.fitInitialView(true);
    this.requestFrame(true);
  });
  /**
   * Its signal takes off the listeners on the container and the one on the window together.
   */
  private readonly listening = new AbortController();
  /**
   * Kept for its view, which says where on the plane the bitmap was drawn.
   */
  private shown?: Picture;
  /**
   * Set while a frame is waiting, so that several requests share one.
   */
  private frame?: number;
  /**
   * The worker has not yet been told of the camera's present state.
   */
  private viewHasChanged = true;
  /** Nobody has moved the view yet: it goes with what is shown. */
  private isUntouched = true;
  private opacity = 1;
  private press?: Press;
  /**
   * The last place seen, from which the next movement is measured.
   */
  private pointer?: Point;
  private hoveredVertex?: number;
  private highlight?: Highlight;
  /**
   * Compared by identity with the new one, so a highlight must be replaced, not changed in place.
   */
  private drawnHighlight?: Highlight;
  /** The view, places or names have changed since it was drawn. */
  private isAboveStale = false;
  /** Stays in view while its menu is open, or after it was found by name. */
  private markedVertex?: number;
  /**
   * The last choice, sent again by `renew` when the data changes.
   */
  private choice?: Extract<PageMessage, { type: "choose" }>;

  constructor(private readonly options: GraphRendererOptions) {
    const { container, knowledgeBaseId, data, look } = options;
    this.worker = new Worker(new URL("./scene/graph_worker.ts", import.meta.url), { type: "module", name: "graph" });
    this.worker.onmessage = ({ data: message }: MessageEvent<WorkerMessage>) => this.receive(message);
    this.titles = new GraphTitles(knowledgeBaseId, (titles) => {
      this.tell({ type: "titles", titles });
      this.isAboveStale = true;
      this.requestFrame();
    });
    // The first message the worker gets. The font's address is made absolute here, because the
    // worker would resolve a relative one against its own script.
    this.tell({ type: "open", data, look, fontAddress: new URL(fontAddress, location.href).href });
    // Scaling has to start from the top left corner, since `showPicture` works out its shift from
    // there.
    for (const canvas of [this.picture, this.above])
      canvas.style.cssText = "position:absolute;inset:0;transform-origin:0 0";
    this.above.style.pointerEvents = "none";
    container.append(this.picture, this.above);
    this.resizing.observe(container);
    this.listen();
  }

  dispose(): void {
    this.worker.terminate();
    this.resizing.disconnect();
    this.listening.abort();
    // Otherwise `draw` could still run after the canvases are gone.
    if (this.frame !== undefined) cancelAnimationFrame(this.frame);
    this.picture.remove();
    this.above.remove();
  }

  /** `keepsPlaces`: what is shown already stays where it is. */
  choose(
    settings: GraphSettings,
    shown: { expanded: ReadonlySet<number>; added: ReadonlySet<number> },
    keepsPlaces: boolean,
  ): void {
    // The note that the graph was opened from is named in every choice, whatever the settings say.
    const forced = { center: this.options.centerNodeId, ...shown };
    this.choice = { type: "choose", settings, forced, keepsPlaces };
    this.tell(this.choice);
  }

  /**
   * True for a press on the empty ground too, not only for a held note.
   */
  get isHeld(): boolean {
    return this.press !== undefined;
  }

  /** The notes have changed. What is shown already stays where it is. */
  renew(data: GraphViewData, renamed: number[]): void {
    this.tell({ type: "data", data });
    // Goes after the data, as messages arrive in the order they were sent. If nothing was chosen
    // yet, the data alone is enough.
    if (this.choice) this.tell({ ...this.choice, keepsPlaces: true });
    this.titles.renew(renamed).catch((error) => console.error("The names of notes in the graph cannot be read", error));
  }

  setLook(look: GraphLook): void {
    this.options.look = look;
    this.tell({ type: "look", look });
    this.requestFrame();
  }

  /**
   * Searches all ids, so it is meant for single lookups. Undefined before the first graph and for
   * notes that are not shown.
   */
  vertexOf(numberId: number): number | undefined {
    const vertex = this.graph?.ids.indexOf(numberId) ?? -1;
    return vertex < 0 ? undefined : vertex;
  }

  /**
   * Empty as long as the name has not been read.
   */
  titleOf(vertex: number): string {
    return this.titles.nodeTitleCache.get(this.graph!.ids[vertex]!) ?? "";
  }

  zoomToVertex(vertex: number): void {
    const { width, height } = this.freeSize;
    // Otherwise the next picture could move the view back to the centre note.
    this.isUntouched = false;
    // Comes nearer if needed but never moves away: a zoom that is already greater is kept.
    const zoom = Math.max(this.camera.zoom, this.zoomForRoom(LEAST_ROOM));
    this.camera.lookAt(this.placeOf(vertex), zoom, width, height);
    this.mark(vertex);
  }

  mark(vertex: number | undefined): void {
    this.markedVertex = vertex;
    this.requestFrame(true);
  }

  /** Notes that were brought here stay where they were let go. */
  addZibAtPosition(numberId: number, place: Point): void {
    // A note that is not in the graph is passed over without a message.
    const vertex = this.vertexOf(numberId);
    if (vertex !== undefined) this.tell({ type: "hold", vertex, place });
  }

  /** Lets a note that was pinned by hand move with the others again. */
  free(vertex: number): void {
    this.tell({ type: "free", vertex });
  }

  private get size() {
    const { clientWidth: width, clientHeight: height } = this.options.container;
    return { width, height };
  }

  /** What the legend leaves free. */
  private get freeSize() {
    const { width, height } = this.size;
    return { width: width - this.options.coveredWidth(), height };
  }

  private tell(message: PageMessage): void {
    this.worker.postMessage(message);
  }

  private receive(message: WorkerMessage): void {
    switch (message.type) {
      case "graph":
        this.takeGraph(message.graph);
        return;
      case "picture":
        this.shown?.bitmap.close();
        this.shown = message.picture;
        // The size is read before the transfer, which leaves the bitmap empty.
        this.picture.width = message.picture.bitmap.width;
        this.picture.height = message.picture.bitmap.height;
        this.pictureContext.transferFromImageBitmap(message.picture.bitmap);
        // From here on hits are tested against the places that this picture shows. This also
        // replaces the place that a drag has written in the meantime.
        if (this.graph) this.graph.positionsXY = message.picture.positionsXY;
        // With the centre note in the graph, the view follows only if that takes at least three
        // percent off the zoom, so it does not tremble with every picture.
        if (this.isUntouched) this.fitInitialView();
        // Sent for each picture even if the view is the same, unless the container has no size.
        this.tellView(true);
        this.isAboveStale = true;
        this.requestFrame();
        return;
      case "titlesWanted":
        this.titles.want(message.ids);
    }
  }

  private takeGraph(graph: SceneGraph): void {
    const idsBefore = this.graph?.ids;
    // Carries a vertex over by its id: if vertex 5 had id 900 and the new graph has 900 at index
    // 2, the result is 2. A note that is gone gives undefined. Works only once `this.graph` is the
    // new graph, because `vertexOf` searches there.
    const now = (vertex: number | undefined) => (vertex === undefined ? undefined : this.vertexOf(idsBefore![vertex]!));
    this.graph = graph;
    this.hoveredVertex = now(this.hoveredVertex);
    this.markedVertex = now(this.markedVertex);
    // Holds vertices of the old graph; the next frame builds it anew.
    this.highlight = undefined;
    // Its vertex is an old index as well. A drag under way ends here, and letting go then does
    // nothing.
    this.press = undefined;
    // Stays between 0.05 and 1: a fit of 0.5 gives 0.3, a fit of 4 gives 1. Set before the view is
    // fitted, since `lookAt` clamps to it.
    this.camera.minZoom = Math.max(LEAST_ZOOM, Math.min(1, SMALLEST_SHARE * this.fitAll().fit));
    if (this.isUntouched) this.fitInitialView(true);
    this.options.actions.onGraph(graph);
    this.tellView();
    this.requestFrame(true);
  }

  /** The note that one came from in the middle, with what it is linked with around it. */
  private fitInitialView(isAnew = false): void {
    const { width, height } = this.freeSize;
    const center = this.vertexOf(this.options.centerNodeId);
    // The centre may be missing from the graph; then everything is brought into view.
    if (center === undefined) {
      this.fitInitialViewToAllVertices();
      return;
    }
    const middle = this.placeOf(center);
    const least = LEAST_ROOM * this.graph!.room;
    // Without this floor a note with no neighbours would mean a division by zero.
    const reach = { x: least, y: least };
    for (const vertex of this.neighboursOf(center)) {
      const { x, y } = this.placeOf(vertex);
      reach.x = Math.max(reach.x, Math.abs(x - middle.x));
      reach.y = Math.max(reach.y, Math.abs(y - middle.y));
    }
    // With 800 by 600 free pixels and a reach of 200 by 150, the width allows 680 / 2 / 200 = 1.7
    // and the height 540 / 2 / 150 = 1.8. The smaller one counts, and 0.95 of it is 1.615.
    const zoom = 0.95 * Math.min(this.roomBesideNames(width) / 2 / reach.x, (0.9 * height) / 2 / reach.y);
    // While the notes settle, some may leave the view. It never comes nearer by itself.
    if (!isAnew && zoom > 0.97 * this.camera.zoom) return;
    this.camera.lookAt(middle, zoom, width, height);
    this.viewHasChanged = true;
  }

  private fitInitialViewToAllVertices(): void {
    const { width, height } = this.freeSize;
    const { middle, fit } = this.fitAll();
    this.camera.lookAt(middle, 0.95 * fit, width, height);
  }

  private fitAll(): { middle: Point; fit: number } {
    const { width, height } = this.freeSize;
    const { positionsXY } = this.graph!;
    // Without notes the bounds below would stay infinite.
    if (positionsXY.length === 0 || width === 0) return { middle: { x: 0, y: 0 }, fit: 1 };
    // The least extent in each direction, so that one note, or several on a line, do not divide by
    // zero.
    const least = 2 * LEAST_ROOM * this.graph!.room;
    const low = { x: Number.POSITIVE_INFINITY, y: Number.POSITIVE_INFINITY };
    const high = { x: Number.NEGATIVE_INFINITY, y: Number.NEGATIVE_INFINITY };
    for (let at = 0; at < positionsXY.length; at += 2) {
      low.x = Math.min(low.x, positionsXY[at]!);
      low.y = Math.min(low.y, positionsXY[at + 1]!);
      high.x = Math.max(high.x, positionsXY[at]!);
      high.y = Math.max(high.y, positionsXY[at + 1]!);
    }
    return {
      middle: { x: (low.x + high.x) / 2, y: (low.y + high.y) / 2 },
      fit: Math.min(
        this.roomBesideNames(width) / Math.max(least, high.x - low.x),
        height / Math.max(least, high.y - low.y),
      ),
    };
  }

  /** Those of the notes at both sides are to be seen as well. */
  private roomBesideNames(width: number): number {
    // 60 pixels at each side, but no more than a fifth of the width: 800 leaves 680, and 200
    // leaves 120.
    return width - 2 * Math.min(HALF_OF_NAME, width / 5);
  }

  private zoomForRoom(notes: number): number {
    const { width, height } = this.freeSize;
    // So many notes fit between the middle and the nearer edge: for 4 notes with a room of 50 in
    // 600 pixels, 300 / 200 = 1.5.
    return Math.min(MOST_ZOOM, Math.min(width, height) / 2 / (notes * this.graph!.room));
  }

  private placeOf(vertex: number): Point {
    const { positionsXY } = this.graph!;
    // Places lie flat in one array, x and y by turns.
    return { x: positionsXY[2 * vertex]!, y: positionsXY[2 * vertex + 1]! };
  }

  private neighboursOf(vertex: number): Set<number> {
    const { edges } = this.graph!;
    const neighbours = new Set<number>();
    // Three numbers to a link, the first two being its ends. Links count in both directions, and
    // the set merges several links to the same note. Each call walks through all links.
    for (let edge = 0; edge < edges.length; edge += 3) {
      if (edges[edge] === vertex) neighbours.add(edges[edge + 1]!);
      else if (edges[edge + 1] === vertex) neighbours.add(edges[edge]!);
    }
    return neighbours;
  }

  private vertexAt(point: Point): number | undefined {
    if (!this.graph) return undefined;
    const { positionsXY, radii, room } = this.graph;
    const { x, y } = this.camera.toPlane(point);
    const { zoom } = this.camera;
    const scale = scaleOfDots(room * zoom);
    let found: number | undefined;
    let nearest = Number.POSITIVE_INFINITY;
    for (let vertex = 0; vertex < radii.length; vertex++) {
      const [dx, dy] = [positionsXY[2 * vertex]! - x, positionsXY[2 * vertex + 1]! - y];
      // Pixels from the rim of the dot, negative inside it. Four units away at zoom 2 is 8 pixels;
      // a drawn radius of 5 leaves 3, which is a hit. Measuring from the rim rather than the
      // middle keeps large dots from losing to small ones beside them.
      const beyond = Math.sqrt(dx * dx + dy * dy) * zoom - radii[vertex]! * scale;
      if (beyond < NEAR && beyond < nearest) {
        nearest = beyond;
        found = vertex;
      }
    }
    return found;
  }

  private tellView(isAnswer = false): void {
    this.viewHasChanged = false;
    const { zoom, topLeftPlanePos } = this.camera;
    const { width, height } = this.size;
    // Nothing to paint; the resize observer reports the view once there is a size.
    if (width === 0 || height === 0) return;
    this.tell({ type: "view", view: { zoom, topLeftPlanePos, width, height, pixelRatio: devicePixelRatio }, isAnswer });
  }

  private requestFrame(viewHasChanged = false): void {
    // Only ever set here, so a later request without a change does not cancel an earlier one.
    this.viewHasChanged ||= viewHasChanged;
    this.frame ??= requestAnimationFrame((now) => {
      // Cleared first, so that `draw` can ask for the next frame.
      this.frame = undefined;
      this.draw(now);
    });
  }

  private draw(now: number): void {
    const { camera } = this;
    if (camera.isMoving) {
      camera.tickZoom();
      camera.tickPanMomentum(now);
      this.viewHasChanged = true;
    }
    // Has to come before `tellView`, which clears the flag.
    this.isAboveStale ||= this.viewHasChanged;
    if (this.viewHasChanged) this.tellView();
    this.showPicture();
    const highlight = this.updateHoveredTick();
    this.drawAbove(highlight);
    // Goes on until camera and fading are at rest. The exact comparison ends because the opacity
    // is clamped to precisely these two values.
    if (camera.isMoving || this.opacity !== (highlight ? FADED : 1)) this.requestFrame();
  }

  /** Where the last picture belongs in what is looked at now. */
  private showPicture(): void {
    if (!this.shown) return;
    const { zoom, topLeftPlanePos } = this.camera;
    const { view } = this.shown;
    // If the picture starts at 100 and the view now at 110, at zoom 2 it moves 20 pixels to the
    // left.
    const x = (view.topLeftPlanePos.x - topLeftPlanePos.x) * zoom;
    const y = (view.topLeftPlanePos.y - topLeftPlanePos.y) * zoom;
    // The bitmap is in device pixels: drawn at zoom 1 with a pixel ratio of 2 and seen at zoom 2,
    // its scale is 1.
    const scale = zoom / view.zoom / view.pixelRatio;
    this.picture.style.transform = `translate(${x}px, ${y}px) scale(${scale})`;
  }

  /** All but the note that is pointed at and its neighbours fades, and comes back. */
  private updateHoveredTick(): Highlight | undefined {
    // A held note goes before a marked one, and that before the one under the pointer. While the
    // ground is dragged, hovering does not count.
    const vertex = this.press?.vertex ?? this.markedVertex ?? (this.press ? undefined : this.hoveredVertex);
    if (vertex !== this.highlight?.vertex) this.highlight = vertex === undefined ? undefined : this.highlightOf(vertex);
    this.opacity = this.highlight
      ? Math.max(FADED, this.opacity - FADING_A_FRAME)
      : Math.min(1, this.opacity + FADING_A_FRAME);
    this.picture.style.opacity = String(this.opacity);
    return this.highlight;
  }

  /** Nothing for a note without links: all would fade but one dot. */
  private highlightOf(vertex: number): Highlight | undefined {
    const neighbours = this.neighboursOf(vertex);
    // With too many neighbours only the note's own name is asked for.
    const named = [vertex, ...(neighbours.size > MOST_NAMES ? [] : neighbours)];
    this.titles.want(named.map((each) => this.graph!.ids[each]!));
    return neighbours.size > 0 ? { vertex, neighbours } : undefined;
  }

  private drawAbove(highlight: Highlight | undefined): void {
    // A highlight that stays the same is drawn again only if the view, places or names beneath it
    // changed.
    if (highlight === this.drawnHighlight && !this.isAboveStale) return;
    this.isAboveStale = false;
    this.drawnHighlight = highlight;
    if (!highlight) {
      // Setting the width empties the canvas.
      this.above.width = 0;
      return;
    }
    const { width, height } = this.size;
    // This also resets the context, so the scaling below does not add up from one drawing to the
    // next.
    this.above.width = Math.round(width * devicePixelRatio);
    this.above.height = Math.round(height * devicePixelRatio);
    this.above.style.width = `${width}px`;
    this.above.style.height = `${height}px`;
    const context = this.above.getContext("2d")!;
    context.scale(devicePixelRatio, devicePixelRatio);
    const { look } = this.options;
    drawHighlight(context, highlight, {
      graph: this.graph!,
      center: this.vertexOf(this.options.centerNodeId),
      camera: this.camera,
      look,
      titles: this.titles.nodeTitleCache,
    });
  }

  private listen(): void {
    const { container } = this.options;
    // Not passive, because the wheel listener has to prevent the page from scrolling or zooming.
    const on = <Name extends keyof HTMLElementEventMap>(
      name: Name,
      listener: (event: HTMLElementEventMap[Name]) => void,
    ) => container.addEventListener(name, listener, { signal: this.listening.signal, passive: false });
    on("pointerdown", (event) => event.button === 0 && this.onMouseDown(event));
    on("pointermove", (event) => this.onMouseMove(event));
    on("pointerup", (event) => this.onMouseUp(event));
    on("pointercancel", () => this.letGo());
    on("pointerleave", () => {
      this.pointer = undefined;
      this.hover(undefined);
    });
    on("contextmenu", (event) => this.onContextMenu(event));
    // The outline that the lines come from has the pointer until then.
    const onDrop = (event: PointerEvent) => {
      // Asks what lies under the pointer, since the target of the event is not necessarily that
      // element.
      const isHere = container.contains(document.elementFromPoint(event.clientX, event.clientY));
      if (!isHere || !document.body.classList.contains("is-dragging-lines")) return;
      this.options.actions.addDraggedLines(this.camera.toPlane(this.pointOf(event)));
    };
    // On the window and in the capture phase, so it runs before listeners on the elements below.
    window.addEventListener("pointerup", onDrop, { signal: this.listening.signal, capture: true });
    on("wheel", (event) => {
      event.preventDefault();
      this.isUntouched = false;
      this.camera.turnWheel(event.deltaY, this.pointOf(event));
      // The notes move under a resting pointer, so the old hit no longer holds until the next
      // movement.
      this.hover(undefined);
      this.requestFrame(true);
    });
  }

  private pointOf({ clientX, clientY }: MouseEvent): Point {
    const { left, top } = this.options.container.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  }

  private onMouseDown(event: PointerEvent): void {
    const { actions, container } = this.options;
    this.camera.stop();
    this.markedVertex = undefined;
    const at = this.pointOf(event);
    const vertex = this.vertexAt(at);
    // With a modifier the press is a command: no press is recorded, so neither a drag nor a click
    // follows. Alt and Ctrl together toggle the lock of the note.
    if (vertex !== undefined && (event.altKey || event.ctrlKey)) {
      if (event.altKey && event.ctrlKey) this.tell({ type: "toggleLock", vertex });
      else if (event.altKey) actions.toggleExpand(this.graph!.ids[vertex]!);
      else actions.refuseNewLink();
      return;
    }
    // Movements keep arriving when the pointer leaves the container during a drag.
    container.setPointerCapture(event.pointerId);
    this.press = { at, vertex, hasMoved: false, throwVelocity: { x: 0, y: 0 } };
    this.requestFrame();
  }

  private onMouseMove(event: PointerEvent): void {
    const point = this.pointOf(event);
    // The first event after the pointer came in has nothing to compare with and counts as no
    // movement, so the view does not jump.
    const movement = this.pointer ? { x: point.x - this.pointer.x, y: point.y - this.pointer.y } : { x: 0, y: 0 };
    this.pointer = point;
    const { press } = this;
    if (!press) {
      this.hover(this.vertexAt(point));
      return;
    }
    // A hand is never quite still: so little is a click yet.
    press.hasMoved ||= magnitude({ x: point.x - press.at.x, y: point.y - press.at.y }) > MOVED;
    if (!press.hasMoved) return;
    if (press.vertex === undefined) {
      this.isUntouched = false;
      this.camera.pan(movement, performance.now());
      this.requestFrame(true);
      return;
    }
    const place = this.camera.toPlane(point);
    // Written here as well as sent, so that the note on the upper canvas follows the hand without
    // waiting for the worker.
    this.graph!.positionsXY[2 * press.vertex] = place.x;
    this.graph!.positionsXY[2 * press.vertex + 1] = place.y;
    // Only the last movement counts: 60 pixels give 4 and throw the note, 45 give 3 and do not,
    // and from 90 on it stays at 6.
    press.throwVelocity = capAt(MOST_THROW, { x: movement.x / 15, y: movement.y / 15 });
    this.tell({ type: "hold", vertex: press.vertex, place });
    this.isAboveStale = true;
    this.requestFrame();
  }

  private onMouseUp(event: PointerEvent): void {
    const { press } = this;
    if (!press) return;
    // The press is over before any action runs; the local `press` still holds what is needed
    // below.
    this.letGo();
    if (press.vertex === undefined) {
      if (press.hasMoved) this.camera.startGliding(performance.now());
    } else if (press.hasMoved) {
      const isThrown = magnitude(press.throwVelocity) > LEAST_THROW;
      this.tell({ type: "release", vertex: press.vertex, velocity: isThrown ? press.throwVelocity : undefined });
    } else this.options.actions.open(this.graph!.ids[press.vertex]!, event);
  }

  private letGo(): void {
    this.press = undefined;
    this.requestFrame();
  }

  private onContextMenu(event: MouseEvent): void {
    event.preventDefault();
    // `onMouseDown` hears only of the main button, so a glide has to be stopped here too.
    this.camera.stop();
    const vertex = this.vertexAt(this.pointOf(event));
    if (vertex === undefined) {
      this.options.actions.refuseNewNote();
      return;
    }
    this.titles.want([this.graph!.ids[vertex]!]);
    // Keeps the note highlighted while the pointer is over the menu; the next press of the main
    // button ends it.
    this.mark(vertex);
    this.options.actions.openMenu(this.graph!.ids[vertex]!, event);
  }

  private hover(vertex: number | undefined): void {
    // Pointer movements come in great numbers; only a change of note is worth a frame.
    if (vertex === this.hoveredVertex) return;
    this.hoveredVertex = vertex;
    this.options.container.style.cursor = vertex === undefined ? "" : "pointer";
    this.requestFrame();
  }
}
