import type { PlaneView } from "./graph_camera.ts";
import { type GraphNodeKind, linkOfEdgeType } from "./graph_settings.ts";
import { LabelPlaces } from "./scene/label_places.ts";
import type { GraphLook, SceneGraph } from "./scene/messages.ts";
import { scaleOfDots, shortenTitle, styleGraphLabel } from "./vertex_looks.ts";

/** A note that is pointed at or held, and those that stay in view with it. */
export interface Highlight {
  vertex: number;
  neighbours: ReadonlySet<number>;
}

interface Surroundings {
  graph: SceneGraph;
  /** The note that the graph is about. */
  center: number | undefined;
  camera: PlaneView;
  look: GraphLook;
  titles: ReadonlyMap<number, string>;
}

/** With more neighbours, only the note itself is named: their names would be a black heap. */
export const MOST_NAMES = 60;
/** More lines take longer than a frame, and can't be told apart. */
const MOST_DRAWN = 1500;
const toCss = (color: number) => `#${color.toString(16).padStart(6, "0")}`;

export function drawHighlight(
  context: CanvasRenderingContext2D,
  { vertex, neighbours }: Highlight,
  { graph, center, camera, look, titles }: Surroundings,
): void {
  const { ids, kinds, edges, radii, positionsXY, room } = graph;
  const { zoom, topLeftPlanePos } = camera;
  const scale = scaleOfDots(room * zoom);
  const x = (each: number) => (positionsXY[2 * each]! - topLeftPlanePos.x) * zoom;
  const y = (each: number) => (positionsXY[2 * each + 1]! - topLeftPlanePos.y) * zoom;
  const radius = (each: number) => Math.max(2, radii[each]! * scale);

  let drawn = 0;
  for (let edge = 0; edge < edges.length && drawn < MOST_DRAWN; edge += 3) {
    if (edges[edge] !== vertex && edges[edge + 1] !== vertex) continue;
    drawn++;
    const link = linkOfEdgeType[edges[edge + 2]!]!;
    context.strokeStyle = toCss(look.links[link]);
    context.setLineDash(link === "tags" ? [3, 3] : []);
    context.beginPath();
    context.moveTo(x(edges[edge]!), y(edges[edge]!));
    context.lineTo(x(edges[edge + 1]!), y(edges[edge + 1]!));
    context.stroke();
  }
  context.setLineDash([]);
  for (const each of [...[...neighbours].slice(0, MOST_DRAWN), vertex]) {
    context.fillStyle = toCss(look.kinds[kinds[each]!]!);
    context.beginPath();
    context.arc(x(each), y(each), radius(each) * (each === vertex ? 1.25 : 1), 0, 2 * Math.PI);
    context.fill();
  }
  context.textAlign = "center";
  context.lineJoin = "round";
  const { width, height } = context.canvas;
  const places = new LabelPlaces(width, height);
  // What is pointed at has its name in any case.
  for (const each of [vertex, ...(neighbours.size > MOST_NAMES ? [] : neighbours)]) {
    const title = shortenTitle(titles.get(ids[each]!) ?? "");
    if (!title) continue;
    // The name of the center shimmers through from below, and in other letters it would stand there twice.
    const style = styleGraphLabel(kinds[each] as GraphNodeKind, each === vertex || each === center);
    context.font = style.font;
    const top = y(each) + radius(each) * 1.25 + 3;
    const half = context.measureText(title).width / 2 + 3;
    if (!places.take(x(each) - half, top, 2 * half, style.size + 3) && each !== vertex) continue;
    context.lineWidth = style.outlineWidth;
    context.strokeStyle = look.labelOutline;
    context.strokeText(title, x(each), top + style.size);
    context.fillStyle = style.isStrong ? look.strongLabel : look.label;
    context.fillText(title, x(each), top + style.size);
  }
}
