/** One change of a run's output. Numbers in the path are positions in lists. Without "set" and "append" it removes. */
export interface OutputOperation {
  op: string;
  path: readonly (string | number)[];
  value?: unknown;
  text?: string;
}

type Container = Record<string | number, unknown>;

/**
 * The output with these changes. What they touch is copied, once for all of them, and nothing of the given output changes: listeners
 * see by identity what is new. `copies` are those that may change because they were made for the same step.
 */
export function applyPipelineOutputPatch(
  output: unknown,
  operations: readonly OutputOperation[],
  copies = new WeakSet<object>(),
): unknown {
  return operations.reduce((current, operation) => changed(current, operation.path, operation, copies), output);
}

function changed(
  value: unknown,
  path: OutputOperation["path"],
  operation: OutputOperation,
  copies: WeakSet<object>,
): unknown {
  const { op, text = "" } = operation;
  const isRemoval = op !== "set" && op !== "append";
  if (path.length === 0) {
    if (isRemoval) return undefined;
    if (op === "set") return operation.value;
    return typeof value === "string" ? value + text : text;
  }
  const [key, ...rest] = path;
  // It would change the prototype.
  if (key === "__proto__") return value;
  if (!isRemoval) {
    const missing = (typeof key === "number" ? [] : {}) as Container;
    const container = writable(isContainer(value) ? value : missing, copies);
    container[key] = changed(container[key], rest, operation, copies);
    return container;
  }
  if (!isContainer(value) || !Object.hasOwn(value, key)) return value;
  if (rest.length > 0) {
    const inner = changed(value[key], rest, operation, copies);
    return inner === value[key] ? value : Object.assign(writable(value, copies), { [key]: inner });
  }
  if (Array.isArray(value) && typeof key !== "number") return value;
  const container = writable(value, copies);
  if (Array.isArray(container)) container.splice(Number(key), 1);
  else delete container[key];
  return container;
}

const isContainer = (value: unknown): value is Container => typeof value === "object" && value !== null;

function writable(value: Container, copies: WeakSet<object>): Container {
  if (copies.has(value)) return value;
  const copy = (Array.isArray(value) ? [...value] : { ...value }) as Container;
  copies.add(copy);
  return copy;
}
