import type { GraphViewData } from "#client/storage/tinygraph/queries/graph_view.ts";
import type { PlaneView, Point } from "../graph_camera.ts";
import type { GraphSettings } from "../graph_settings.ts";
import type { Color } from "./pixel_painter.ts";
import type { ForcedNodes, ShownGraph } from "./shown_graph.ts";

/*
 * What the page and the worker of the graph view tell each other. The worker has the notes, their places and the pictures; the
 * page knows where somebody looks and points, and the titles.
 */

/** The colours of the theme. */
export interface GraphLook {
  ground: Color;
  /** By `GraphNodeKind`. */
  kinds: Color[];
  links: Record<keyof GraphSettings["links"], Color>;
  halo: Color;
  /** For the canvas. */
  label: string;
  strongLabel: string;
  labelOutline: string;
}

/** What is to be seen, and in how many pixels. */
export interface ViewRequest extends PlaneView {
  width: number;
  height: number;
  pixelRatio: number;
}

export type PageMessage =
  | { type: "open"; data: GraphViewData; look: GraphLook; fontAddress: string }
  /** The notes have changed. A choice follows. */
  | { type: "data"; data: GraphViewData }
  /** `keepsPlaces`: what is shown already stays where it is. */
  | { type: "choose"; settings: GraphSettings; forced: ForcedNodes; keepsPlaces: boolean }
  | { type: "look"; look: GraphLook }
  /** `isAnswer`: the last picture is on screen, the next one may come. */
  | { type: "view"; view: ViewRequest; isAnswer: boolean }
  | { type: "hold"; vertex: number; place: Point }
  /** Without a velocity it stays where it was let go. */
  | { type: "release"; vertex: number; velocity?: Point }
  | { type: "free"; vertex: number }
  | { type: "toggleLock"; vertex: number }
  | { type: "titles"; titles: [id: number, title: string][] };

export interface SceneGraph extends Omit<ShownGraph, "parents"> {
  /** Of each vertex, in pixels at the usual zoom. */
  radii: Float32Array;
  positionsXY: Float32Array;
  /** How far neighbours stand from each other. */
  room: number;
}

export interface Picture {
  bitmap: ImageBitmap;
  /** The part of the plane that it shows: more than was asked for, so that it can be moved. */
  view: ViewRequest;
  positionsXY: Float32Array;
}

export type WorkerMessage =
  | { type: "graph"; graph: SceneGraph }
  | { type: "picture"; picture: Picture }
  | { type: "titlesWanted"; ids: number[] };
