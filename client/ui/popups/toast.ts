import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";

export type ToastKind = "info" | "success" | "warning" | "error";

export interface ToastOptions {
  /** A toast with the id of one that is shown takes its place. */
  id?: string;
  /** How long it stays, in milliseconds; false: until it is closed. */
  autoClose?: number | false;
  /** A click on the toast; it closes then. */
  onClick?(): void;
  /** What can be done about it, such as "Undo". */
  action?: { label: string; run(): void };
}

export interface Toast extends ToastOptions {
  id: string;
  kind: ToastKind;
  text: string;
}

/** What the person has to read or may want to act on stays longer. */
const closesAfterMs: Record<ToastKind, number> = { info: 4000, success: 4000, warning: 7000, error: 10_000 };
const MOST_AT_ONCE = 4;

/** The toasts on screen, the newest last. */
export const shownToasts = new ReactiveVar<readonly Toast[]>([], Object.is, "shownToasts");
const timersById = new Map<string, ReturnType<typeof setTimeout>>();
let lastId = 0;

/** A short message beside the work. It asks for nothing and goes by itself. */
export const toast = {
  info: (text: string, options?: ToastOptions) => show("info", text, options),
  success: (text: string, options?: ToastOptions) => show("success", text, options),
  warning: (text: string, options?: ToastOptions) => show("warning", text, options),
  error: (text: string, options?: ToastOptions) => show("error", text, options),

  dismiss(id: string): void {
    clearTimeout(timersById.get(id));
    timersById.delete(id);
    shownToasts.set(shownToasts.getNonReactive().filter((each) => each.id !== id));
  },
};

/** While somebody points at the toasts or has the focus in one, none of them goes. */
export function keepToasts(): void {
  for (const timer of timersById.values()) clearTimeout(timer);
  timersById.clear();
}

export function letToastsGo(): void {
  for (const each of shownToasts.getNonReactive()) startTimer(each);
}

function show(kind: ToastKind, text: string, options: ToastOptions = {}): string {
  const added: Toast = { ...options, kind, text, id: options.id ?? `toast${++lastId}` };
  const before = shownToasts.getNonReactive();
  const isShown = before.some((each) => each.id === added.id);
  const after = isShown ? before.map((each) => (each.id === added.id ? added : each)) : [...before, added];
  shownToasts.set(after);
  startTimer(added);
  // One that waits to be closed may not have been read yet: only those that would go anyway make room.
  const passing = after.filter((each) => each !== added && each.autoClose !== false);
  for (const old of passing.slice(0, Math.max(0, after.length - MOST_AT_ONCE))) toast.dismiss(old.id);
  return added.id;
}

function startTimer({ id, kind, autoClose = closesAfterMs[kind] }: Toast): void {
  clearTimeout(timersById.get(id));
  if (autoClose !== false)
    timersById.set(
      id,
      setTimeout(() => toast.dismiss(id), autoClose),
    );
}
