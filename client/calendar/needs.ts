import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

export const calendarTools = service<{
  /** Shows a note or an exam in its own view. */
  open(zib: ZibObject): void;
}>("calendarTools", { open() {} });
