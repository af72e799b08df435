/*
 * Shows the priority of a to-do, as a field to choose it and as a small mark. Both take their
 * color from one table, whose keys are also the list of options.
 */
import type { ReactElement } from "react";
import type { TaskPriority } from "#client/model/todos/tasks.ts";
import { translate } from "#client/runtime/translate.ts";
import { Select } from "#client/ui/controls/select.tsx";

/** From the most urgent one on. */
const colors: Record<TaskPriority, string> = {
  1: "text-(--hue-red)",
  2: "text-(--hue-orange)",
  3: "text-(--hue-blue)",
  4: "",
};
/**
 * Keys that are whole numbers come in ascending order, so this is 1, 2, 3, 4. They come as
 * strings, hence `Number`.
 */
const priorities = Object.keys(colors).map(Number) as TaskPriority[];

interface TaskPriorityFieldProps {
  value: TaskPriority | undefined;
  onChange(priority: TaskPriority | undefined): void;
  /** While there is none. */
  placeholder?: string;
  disabled?: boolean;
  className?: string;
}

/**
 * "No priority" has the value "none" inside the select only; callers get `undefined` for it.
 * `rest` is spread last, so a given `placeholder` replaces the default one.
 */
export function TaskPriorityField({ className = "", onChange, value, ...rest }: TaskPriorityFieldProps): ReactElement {
  return (
    <Select<TaskPriority | "none" | undefined>
      aria-label={translate("Priority")}
      placeholder={translate("Priority")}
      className={`${value ? colors[value] : ""} ${className}`}
      options={[
        ...priorities.map((priority) => ({ value: priority, label: `P${priority}` })),
        { value: "none", label: translate("No priority") },
      ]}
      value={value}
      onChange={(chosen) => onChange(chosen === "none" ? undefined : chosen)}
      {...rest}
    />
  );
}

/** Beside the text of a to-do. */
export function TaskPriorityMark({ priority }: { priority: TaskPriority }): ReactElement {
  // Priority 4 has no class of its own and keeps the color of the text around it.
  return <span className={`shrink-0 font-medium text-sm ${colors[priority]}`}>P{priority}</span>;
}
