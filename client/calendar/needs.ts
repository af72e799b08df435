import type { TodoEntry } from "#client/model/todos/todo_views.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

// Filled in client/start/feature_places/course_tools.ts
export const calendarTools = service<{
  /** Shows a note or an exam in its own view. */
  open(zib: ZibObject): void;
  /** A hook: all to-dos, of which there can be thousands, and in which document each stands. Nothing until they have been read. */
  useTodos(): readonly (TodoEntry & { document?: ZibObject })[] | undefined;
}>("calendarTools", { open() {}, useTodos: () => undefined });
