import { GraphEdgeType } from "#client/storage/tinygraph/queries/graph_view.ts";
import { type GraphNodeKind, linkOfEdgeType } from "../graph_settings.ts";
import { scaleOfDots, shortenTitle, styleGraphLabel } from "../vertex_looks.ts";
import { type GraphScene, hasArrowHead } from "./graph_scene.ts";
import { LabelPlaces } from "./label_places.ts";
import type { GraphLook, Picture, ViewRequest } from "./messages.ts";
import { PixelPainter } from "./pixel_painter.ts";

/** A picture is larger than the view by this, so that it can be moved until the next one comes. */
const MARGIN = 0.125;
/** More lines than this in view become fainter, or the middle would be one dark spot. */
const FULL_LINES = 600;
const FAINTEST = 0.08;
/** Of a line that only crosses the view: it says nothing of what is seen there. */
const PASSING = 0.25;
const opacities = { references: 0.45, tags: 0.4, parents: 0.7 };
/** From this zoom on, links have heads, in units of the plane. */
const ZOOM_OF_HEADS = 2;
const HEAD_ANGLE = 15;
const MOST_LABELS = 120;
/** In pixels, between names. */
const BETWEEN_LABELS = { x: 8, y: 5 };
/** In pixels, from a dot to its name. */
const BELOW_DOT = 3;
/** In pixels: with less room between neighbours, only documents, tags and what is linked with the center have names. */
const ROOM_FOR_NAMES = 44;
const HALO = 1.6;

/** Draws the notes of a scene, with their links and names. */
export class PictureMaker {
  private painter = new PixelPainter(1, 1);
  private canvas = new OffscreenCanvas(1, 1);
  private context = this.canvas.getContext("2d", { willReadFrequently: true, alpha: false })!;
  private readonly widths = new Map<string, number>();
  readonly titles = new Map<number, string>();

  constructor(public look: GraphLook) {}

  /** Notes whose names it lacks are told to `wantTitles`. */
  make(scene: GraphScene, asked: ViewRequest, wantTitles: (ids: number[]) => void): Picture {
    const view = withMargin(asked);
    const width = Math.round(view.width * view.pixelRatio);
    const height = Math.round(view.height * view.pixelRatio);
    if (this.painter.width !== width || this.painter.height !== height) {
      this.painter = new PixelPainter(width, height);
      this.canvas.width = width;
      this.canvas.height = height;
    }
    const drawing = new Drawing(scene, view, this.painter, this.look);
    drawing.drawLinks();
    drawing.drawDots();
    this.context.putImageData(new ImageData(new Uint8ClampedArray(this.painter.pixels.buffer), width, height), 0, 0);
    wantTitles(this.drawNames(drawing));
    return { bitmap: this.canvas.transferToImageBitmap(), view, positionsXY: Float32Array.from(scene.positionsXY) };
  }

  /** Fonts may come later than the first names. */
  forgetWidths(): void {
    this.widths.clear();
  }

  private drawNames({ scene, view, x, y, radius }: Drawing): number[] {
    const { context, look, titles } = this;
    const ratio = view.pixelRatio;
    const places = new LabelPlaces(view.width, view.height);
    const hasRoomForAll = scene.room * view.zoom >= ROOM_FOR_NAMES;
    const missing: number[] = [];
    let drawn = 0;
    context.setTransform(ratio, 0, 0, ratio, 0, 0);
    context.textAlign = "center";
    context.lineJoin = "round";
    const named = hasRoomForAll ? scene.byImportance : scene.byImportance.subarray(0, scene.namedFromAfar);
    const placeOf = (vertex: number) => ({ left: x(vertex) / ratio, top: y(vertex) / ratio });
    const inView = named.filter((vertex) => {
      const { left, top } = placeOf(vertex);
      return left >= 0 && top >= 0 && left <= view.width && top <= view.height;
    });
    // No name would have room beside all of thousands.
    for (const vertex of inView.subarray(0, MOST_LABELS)) {
      const { left, top } = placeOf(vertex);
      const dot = radius(vertex) / ratio;
      // Its own name begins right beside it.
      places.cover(left - dot, top - dot + BELOW_DOT, 2 * dot, Math.max(0, 2 * (dot - BELOW_DOT)));
    }
    for (const vertex of inView) {
      if (drawn + missing.length >= MOST_LABELS) break;
      const { left, top } = placeOf(vertex);
      const id = scene.graph.ids[vertex]!;
      const title = titles.get(id);
      if (title === undefined) missing.push(id);
      if (!title) continue;
      const style = styleGraphLabel(scene.graph.kinds[vertex] as GraphNodeKind, vertex === scene.center);
      const text = shortenTitle(title);
      context.font = style.font;
      const width = this.widthOf(text, style.font);
      const dot = radius(vertex) / ratio;
      const { x: gap, y: line } = BETWEEN_LABELS;
      const height = style.size + line;
      const [start, whole] = [left - width / 2 - gap, width + 2 * gap];
      // Above the dot where another note is in the way.
      const below = top + dot + BELOW_DOT;
      let upper = [below, top - dot - BELOW_DOT - height].find((place) => places.take(start, place, whole, height));
      if (upper === undefined) {
        // The note in the middle is what the picture is about: its name stands there in any case, and others keep off it.
        if (vertex !== scene.center) continue;
        upper = below;
        places.cover(start, upper, whole, height);
      }
      context.lineWidth = style.outlineWidth;
      context.strokeStyle = look.labelOutline;
      context.strokeText(text, left, upper + style.size);
      context.fillStyle = style.isStrong ? look.strongLabel : look.label;
      context.fillText(text, left, upper + style.size);
      drawn++;
    }
    context.resetTransform();
    return missing;
  }

  private widthOf(text: string, font: string): number {
    const key = `${font}${text}`;
    let width = this.widths.get(key);
    if (width === undefined) {
      width = this.context.measureText(text).width;
      this.widths.set(key, width);
    }
    return width;
  }
}

/** One picture in the making. Places and sizes are in its pixels. */
class Drawing {
  private readonly scale: number;
  private readonly dotScale: number;

  constructor(
    readonly scene: GraphScene,
    readonly view: ViewRequest,
    private readonly painter: PixelPainter,
    private readonly look: GraphLook,
  ) {
    this.scale = view.zoom * view.pixelRatio;
    this.dotScale = scaleOfDots(scene.room * view.zoom) * view.pixelRatio;
    painter.fill(look.ground);
  }

  readonly x = (vertex: number) => (this.scene.positionsXY[2 * vertex]! - this.view.topLeftPlanePos.x) * this.scale;
  readonly y = (vertex: number) => (this.scene.positionsXY[2 * vertex + 1]! - this.view.topLeftPlanePos.y) * this.scale;
  readonly radius = (vertex: number) => this.scene.radii[vertex]! * this.dotScale;

  drawLinks(): void {
    const { painter, look, view } = this;
    const { edges } = this.scene.graph;
    const strength = Math.max(FAINTEST, Math.min(1, Math.sqrt(FULL_LINES / (this.countLinksInView() + 1))));
    const dash = Math.round(3 * view.pixelRatio);
    const head = view.zoom > ZOOM_OF_HEADS ? view.zoom * view.pixelRatio : 0;
    for (let edge = 0; edge < edges.length; edge += 3) {
      const start = edges[edge]!;
      const end = edges[edge + 1]!;
      const type = edges[edge + 2]!;
      const link = linkOfEdgeType[type]!;
      const isPassing = !this.isInView(start) && !this.isInView(end);
      const opacity = strength * opacities[link] * (isPassing ? PASSING : 1);
      const [x0, y0, x1, y1] = [this.x(start), this.y(start), this.x(end), this.y(end)];
      painter.line(x0, y0, x1, y1, look.links[link], opacity, type === GraphEdgeType.TAG ? dash : 0);
      if (head > 0 && hasArrowHead(type)) this.drawHead(x0, y0, x1, y1, this.radius(end), head, look.links[link]);
    }
  }

  private isInView(vertex: number): boolean {
    const [x, y] = [this.x(vertex), this.y(vertex)];
    return x >= 0 && y >= 0 && x <= this.painter.width && y <= this.painter.height;
  }

  /** With the rim that keeps dots apart from lines and from each other. */
  drawDots(): void {
    const { painter, look, scene } = this;
    const { kinds } = scene.graph;
    const rim = 1.5 * this.dotScale;
    const { center } = scene;
    for (let vertex = 0; vertex < kinds.length; vertex++) {
      const [x, y, radius] = [this.x(vertex), this.y(vertex), this.radius(vertex)];
      if (x < -radius || y < -radius || x > painter.width + radius || y > painter.height + radius) continue;
      painter.dot(x, y, radius + rim, look.ground);
      painter.dot(x, y, radius, look.kinds[kinds[vertex]!]!);
    }
    if (center < 0) return;
    painter.dot(this.x(center), this.y(center), HALO * this.radius(center), look.halo);
    painter.dot(this.x(center), this.y(center), this.radius(center), look.kinds[kinds[center]!]!);
  }

  private drawHead(x0: number, y0: number, x1: number, y1: number, gap: number, length: number, color: number): void {
    const angle = Math.atan2(y1 - y0, x1 - x0);
    const x = x1 - gap * Math.cos(angle);
    const y = y1 - gap * Math.sin(angle);
    for (const side of [angle + HEAD_ANGLE, angle - HEAD_ANGLE])
      this.painter.line(x, y, x + length * Math.cos(side), y + length * Math.sin(side), color, 0.8);
  }

  private countLinksInView(): number {
    const { edges } = this.scene.graph;
    let count = 0;
    for (let edge = 0; edge < edges.length; edge += 3)
      if (this.isInView(edges[edge]!) || this.isInView(edges[edge + 1]!)) count++;
    return count;
  }
}

/** By whole pixels, or the names would be blurred where the picture lies. */
function withMargin(view: ViewRequest): ViewRequest {
  const { zoom, topLeftPlanePos, pixelRatio } = view;
  const marginOf = (size: number) => Math.round(MARGIN * size * pixelRatio) / pixelRatio;
  const [x, y] = [marginOf(view.width), marginOf(view.height)];
  return {
    ...view,
    width: view.width + 2 * x,
    height: view.height + 2 * y,
    topLeftPlanePos: { x: topLeftPlanePos.x - x / zoom, y: topLeftPlanePos.y - y / zoom },
  };
}
