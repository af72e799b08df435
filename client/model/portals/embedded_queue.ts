import { PortalType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** Of a portal: its cards can be practised where it stands. */
export const isEmbeddedQueue = (portal: ZibObject): boolean =>
  portal[ZibFieldKeys.PORTAL_TYPE] === PortalType.EMBEDDED_QUEUE;

/** It shows one card after the other, not its lines. */
export const isInQueueView = (portal: ZibObject): boolean =>
  isEmbeddedQueue(portal) && portal[ZibFieldKeys.EMBEDDED_QUEUE_VIEW_MODE] !== false;
