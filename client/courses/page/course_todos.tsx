import type { ReactElement } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon, FileIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { courseTools } from "../needs.ts";
import { type ClassTodo, classTodosOf } from "../schedule/class_todos.ts";
import { DeadlineIcon, formatDay } from "./course_calendar.tsx";

/** What files and recordings of the course have named, and is in the calendar only once the user wants it. */
export function NextCourseTodos({ course }: { course: ZibObject }): ReactElement | null {
  const todos = useReactive(
    () =>
      classTodosOf(course.reactOnUpdates() ?? course)
        .todos.filter(({ status }) => status === "pending")
        .sort((one, other) => (one.dueDate ?? "9999").localeCompare(other.dueDate ?? "9999")),
    [course],
    "NextCourseTodos",
  );
  if (todos.length === 0) return null;
  return (
    <section className="mt-6">
      <h3 className="mb-2 font-semibold text-ui">{translate("Found in your files")}</h3>
      <ul>
        {todos.map((todo) => (
          <SuggestedTodo key={todo.id} course={course} todo={todo} />
        ))}
      </ul>
    </section>
  );
}

const store = () => import("../schedule/store_schedule.ts");

function SuggestedTodo({ course, todo }: { course: ZibObject; todo: ClassTodo }): ReactElement {
  const { dueDate, id, kind = "task", title } = todo;
  return (
    <li className="flex min-h-[30px] items-center gap-2 text-ui">
      <span className="shrink-0 text-sm zq-clr-content-tertiary">{dueDate && formatDay(dueDate)}</span>
      <DeadlineIcon kind={kind} />
      <span className="min-w-0 flex-1 py-1 font-medium">{title}</span>
      <SourceButton course={course} todo={todo} />
      <IconButton
        icon={PlusIcon}
        size="small"
        label={translate("Add “{{title}}”", { title })}
        onClick={async () => (await store()).addClassTodo(course, id)}
      />
      <IconButton
        icon={CloseIcon}
        size="small"
        label={translate("Dismiss “{{title}}”", { title })}
        onClick={async () => (await store()).dismissClassTodo(course, id)}
      />
    </li>
  );
}

/** Leads to where it was found. Nothing when all of that is gone. */
function SourceButton({ course, todo }: { course: ZibObject; todo: ClassTodo }): ReactElement | null {
  const sources = useReactive(
    () =>
      getZibCollection(course.owner)
        .findManyAsyncReactive(todo.sources.map(({ zibId }) => zibId))
        .map((zib) => ({ zib, name: zib.getKeyAsString().trim() || translate("Untitled notes") })),
    [course, todo],
    "SourceButton",
  );
  // No source gives no button, one is opened at the click, and two or more are offered in a menu.
  const [first, ...others] = sources;
  if (!first) return null;
  const label = translate("Found in {{source}}", { source: sources.map(({ name }) => name).join(", ") });
  if (others.length === 0) {
    return <IconButton icon={FileIcon} size="small" label={label} onClick={() => courseTools().open(first.zib)} />;
  }
  return (
    <Menu
      placement="bottom-end"
      options={sources.map(({ name, zib }) => ({ label: name, action: () => courseTools().open(zib) }))}
    >
      <IconButton icon={FileIcon} size="small" label={label} />
    </Menu>
  );
}
