import type { GraphViewData } from "#client/storage/tinygraph/queries/graph_view.ts";
import { GraphScene } from "./graph_scene.ts";
import type { PageMessage, ViewRequest, WorkerMessage } from "./messages.ts";
import { PictureMaker } from "./picture_maker.ts";

/*
 * The thread of one graph view. It moves the notes and draws them, as often as it can; the page shows the last picture where
 * somebody looks meanwhile. So nothing there waits, however many notes there are.
 */

/** Before the first picture: a graph of a few hundred notes has come to rest by then. */
const FIRST_MOVE_MS = 250;
/** Between two pictures. */
const MOVE_MS = 20;

let data: GraphViewData;
let scene: GraphScene | undefined;
let maker: PictureMaker | undefined;
let view: ViewRequest | undefined;
/** What is to be shown from now on. Of several only the last one is laid out: a slider sends many. */
let choice: Extract<PageMessage, { type: "choose" }> | undefined;
/** Something has changed since the last picture. */
let isStale = false;
/** The page has shown the last picture. */
let isAwaited = true;
let isRunning = false;

const tell = (message: WorkerMessage, transfer: Transferable[] = []) => postMessage(message, { transfer });

addEventListener("message", ({ data: message }: MessageEvent<PageMessage>) => {
  receive(message);
  isStale = true;
  if (!isRunning) void run();
});

function receive(message: PageMessage): void {
  switch (message.type) {
    case "open":
      data = message.data;
      maker = new PictureMaker(message.look);
      void loadFont(message.fontAddress);
      return;
    case "data":
      data = message.data;
      return;
    case "choose":
      choice = { ...message, keepsPlaces: message.keepsPlaces && choice?.keepsPlaces !== false };
      return;
    case "look":
      maker!.look = message.look;
      return;
    case "view":
      view = message.view;
      isAwaited ||= message.isAnswer;
      return;
    case "hold":
      scene?.hold(message.vertex, message.place);
      return;
    case "release":
      if (message.velocity) scene?.throw(message.vertex, message.velocity);
      return;
    case "free":
      scene?.free(message.vertex);
      return;
    case "toggleLock":
      scene?.toggleLock(message.vertex);
      return;
    case "titles":
      for (const [id, title] of message.titles) maker!.titles.set(id, title);
  }
}

function layOut({ settings, forced, keepsPlaces }: NonNullable<typeof choice>): void {
  scene = new GraphScene(data, settings, forced, keepsPlaces ? scene : undefined);
  scene.moveOn(FIRST_MOVE_MS);
  tell({ type: "graph", graph: scene.forPage() });
  // The page now finds out where to look.
  if (!keepsPlaces) view = undefined;
}

async function run(): Promise<void> {
  isRunning = true;
  while (choice || (scene && (scene.isMoving || (isStale && isAwaited && view)))) {
    if (choice) {
      const next = choice;
      choice = undefined;
      layOut(next);
    }
    if (scene?.isMoving) {
      scene.moveOn(MOVE_MS);
      isStale = true;
    }
    if (scene && isStale && isAwaited && view) {
      isStale = false;
      isAwaited = false;
      const picture = maker!.make(scene, view, (ids) => ids.length > 0 && tell({ type: "titlesWanted", ids }));
      tell({ type: "picture", picture }, [picture.bitmap, picture.positionsXY.buffer]);
    }
    // Messages that have come meanwhile.
    await new Promise((resolve) => setTimeout(resolve));
  }
  isRunning = false;
}

async function loadFont(address: string): Promise<void> {
  const font = new FontFace("Inter Variable", `url(${address})`, { weight: "100 900" });
  // Without it the names are in the system's own letters.
  await font.load().catch(() => {});
  (self as unknown as { fonts: FontFaceSet }).fonts.add(font);
  maker!.forgetWidths();
  isStale = true;
  if (!isRunning) void run();
}
