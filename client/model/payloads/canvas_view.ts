import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Env } from "#libs/shared/env.ts";
import { powerupSlotStoreKey } from "../powerups/registry.ts";
import { fieldPath } from "../zib/field_path.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { HandwrittenDocument } = BuiltInPowerupCode;
const { LastZoomWorkspacePoint } = PowerupSlotCodes.HandwrittenDocument;

/** What is seen of the canvas of a document: the upper left corner, and how large. The next opening begins there. */
export interface CanvasView {
  x: number;
  y: number;
  zoomLevel: number;
  /** Its pages were seen in their whole width. They are again, in a window of any size. */
  isFitted?: boolean;
}

export const storedCanvasView = (document: ZibObject): string =>
  String(document.getPowerupProperty(HandwrittenDocument, LastZoomWorkspacePoint) ?? "");

/** Its screen says how much of a canvas is seen at once. */
export const kindOfDevice = (): "mobile" | "tablet" | "desktop" => {
  const { isPhone, isTablet } = Env.mobile.mode;
  return isPhone ? "mobile" : isTablet ? "tablet" : "desktop";
};

export const canvasViewText = (view: CanvasView): string => JSON.stringify({ ...view, device: kindOfDevice() });

/** Looking at a canvas is no edit: it leaves neither an undo step nor an edit time. */
export async function writeCanvasView(document: ZibObject, text: string): Promise<void> {
  const key = powerupSlotStoreKey(HandwrittenDocument, LastZoomWorkspacePoint);
  const slot = fieldPath(ZibFieldKeys.POWERUP_SLOTS, key, "v");
  await document.update({ [slot]: { v: [text], s: text } }, { dontAddToUndoRedo: true, isComputed: true });
}

const ROOM_AROUND_COVER = 100;

/** The canvas opens next at what this card asks for. Nothing happens for cards of another kind. */
export async function beginCanvasAtCover(document: ZibObject, clozeId: string): Promise<void> {
  const entries = Object.values(document[ZibFieldKeys.DRAWING] ?? {});
  const cover = entries.find(({ i: item }) => item?.occlusionCard?.cId === clozeId && !item.deletedAt)?.i;
  if (!cover) return;
  const [x, y] = [cover.x, cover.y].map((edge) => Number(edge) - ROOM_AROUND_COVER);
  await writeCanvasView(document, canvasViewText({ x: x!, y: y!, zoomLevel: 1 }));
}
