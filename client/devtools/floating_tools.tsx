/*
 * Keeps two small tools in a corner of the window, in a React root of their own beside the
 * application's. `FloatingTools` mounts each one while its setting is on, and closing a tool just
 * turns the setting off. The profiler gathers browser timings in plain variables and publishes
 * them once a second. The recorder listens on the window and passes each press to `withPress` or
 * `withKey`, which return the new list of test lines.
 */
import { type ReactElement, useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { type PressedElement, withKey, withPress } from "./recorded_test.ts";

const { openProfiler, testRecorder } = UserDataStore;

/** In a corner above every screen, also while pages come and go. */
export function mountFloatingTools(): void {
  const place = document.createElement("div");
  // `TestRecorder` looks for this attribute to leave out presses on the tools themselves.
  place.dataset.floatingTools = "";
  document.body.append(place);
  createRoot(place).render(<FloatingTools />);
}

function FloatingTools(): ReactElement {
  const { hasProfiler, hasRecorder } = useReactive(
    () => ({ hasProfiler: openProfiler.get(), hasRecorder: testRecorder.isOpen.get() }),
    [],
    "FloatingTools",
  );
  // Preventing the default of `mousedown` stops the browser from moving the focus, so a press on a
  // tool leaves the caret in the editor. Clicks still arrive.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard stays where it is needed
    <div
      className="fixed bottom-2 left-2 z-[2000] flex flex-col items-start gap-2 text-xs"
      onMouseDown={(event) => event.preventDefault()}
    >
      {hasRecorder && <TestRecorder />}
      {hasProfiler && <Profiler />}
    </div>
  );
}

const BOX = "flex items-center gap-2 rounded-md border px-2 py-1 shadow-md zq-clr-background-primary";

/** Of the last seconds: what a person may have felt. */
const LOOKS_BACK_MS = 5000;
/**
 * Also the lowest threshold that browsers accept for event timing; without it they report only
 * much slower events.
 */
const SLOWER_THAN_A_FRAME_MS = 16;

/**
 * The optional figures are missing when nothing was measured in the time looked back on, or when
 * the browser doesn't offer them.
 */
interface Figures {
  frames: number;
  slowestAnswer?: PerformanceEntry;
  longestTask?: PerformanceEntry;
  usedMegabytes?: number;
}

function Profiler(): ReactElement {
  const [{ frames, slowestAnswer, longestTask, usedMegabytes }, setFigures] = useState<Figures>({ frames: 0 });
  useEffect(() => {
    // Kept outside React state, because setting state on each frame would make the profiler itself
    // a load.
    let [entries, frames] = [[] as PerformanceEntry[], 0];
    const observer = new PerformanceObserver((list) => void entries.push(...list.getEntries()));
    // Observed in two calls, since `type` takes a single entry type and only this form allows a
    // `durationThreshold`.
    observer.observe({ type: "longtask" });
    observer.observe({ type: "event", durationThreshold: SLOWER_THAN_A_FRAME_MS } as PerformanceObserverInit);
    const countFrame = () => {
      frames++;
      frame = requestAnimationFrame(countFrame);
    };
    // `countFrame` assigns `frame` although it is declared after it. That works because the
    // callback first runs in a later frame, and `frame` then holds the newest request for the
    // cleanup to cancel.
    let frame = requestAnimationFrame(countFrame);
    const timer = setInterval(() => {
      // `startTime` and `performance.now()` share one clock. At 12000, an entry that began at 6900
      // is dropped and one from 7100 stays. This also keeps the list from growing without end.
      entries = entries.filter(({ startTime }) => startTime > performance.now() - LOOKS_BACK_MS);
      // `filter` makes a new array, so sorting leaves `entries` in order. With no match, `[0]` is
      // undefined and is shown as a dash.
      const longest = (type: string) =>
        entries.filter(({ entryType }) => entryType === type).sort((a, b) => b.duration - a.duration)[0];
      // `memory` is not standard and is missing in some browsers; the figure is then left out.
      // 52428800 bytes are shown as 50 MB.
      const { memory } = performance as { memory?: { usedJSHeapSize: number } };
      setFigures({
        frames,
        slowestAnswer: longest("event"),
        longestTask: longest("longtask"),
        usedMegabytes: memory && Math.round(memory.usedJSHeapSize / 2 ** 20),
      });
      // Counting starts over after each tick, which makes the number frames per second. The older
      // entries are kept, as they cover five seconds.
      frames = 0;
    }, 1000);
    return () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
      clearInterval(timer);
    };
  }, []);
  const ms = (entry?: PerformanceEntry) => (entry ? `${Math.round(entry.duration)} ms` : "–");
  return (
    <div className={BOX} data-test="profiler">
      <span>{frames} frames/s</span>
      <span>
        slowest answer {ms(slowestAnswer)} {slowestAnswer?.name}
      </span>
      <span>longest task {ms(longestTask)}</span>
      {usedMegabytes && <span>{usedMegabytes} MB</span>}
      <IconButton
        size="small"
        icon={CloseIcon}
        label="Close the profiler"
        onClick={() => void openProfiler.set(false, NOT_FOR_UNDO)}
      />
    </div>
  );
}

/** Writes down what is pressed, as lines for a test in `e2e/`. */
function TestRecorder(): ReactElement {
  const [isRecording, setRecording] = useState(false);
  const [lines, setLines] = useState<readonly string[]>([]);
  // Listeners exist only while recording. The lines live in separate state, so they survive a stop
  // and a second recording adds to them.
  useEffect(() => {
    if (!isRecording) return;
    // One signal removes both listeners at once, with no need to keep the handlers.
    const stopping = new AbortController();
    // Capturing on the window sees an event before the handlers of the page, which might stop it
    // from travelling further.
    const options = { capture: true, signal: stopping.signal };
    const isOwn = ({ target }: Event) => target instanceof Element && target.closest("[data-floating-tools]");
    // What was held back while a screen came is pressed again by the application: it counts once.
    const record = (event: Event, next: (lines: readonly string[]) => string[]) => {
      // The updater form gets the newest lines, so the effect need not depend on `lines` and
      // doesn't attach its listeners again after each press.
      if (event.isTrusted && !isOwn(event)) setLines(next);
    };
    addEventListener("click", (event) => record(event, (before) => withPress(before, pressedElement(event))), options);
    addEventListener("keydown", (event) => record(event, (before) => withKey(before, event)), options);
    return () => stopping.abort();
  }, [isRecording]);
  return (
    <div className={`${BOX} max-w-[520px] flex-wrap`} data-test="test-recorder">
      <Button size="small" onClick={() => setRecording(!isRecording)}>
        {isRecording ? "Stop" : "Record a test"}
      </Button>
      <Button
        size="small"
        disabled={lines.length === 0}
        onClick={() => void navigator.clipboard.writeText(lines.join("\n"))}
      >
        Copy
      </Button>
      <Button size="small" disabled={lines.length === 0} onClick={() => setLines([])}>
        Clear
      </Button>
      <IconButton
        size="small"
        icon={CloseIcon}
        label="Close the test recorder"
        onClick={() => void testRecorder.isOpen.set(false, NOT_FOR_UNDO)}
      />
      {lines.length > 0 && <pre className="max-h-48 w-full overflow-auto whitespace-pre-wrap">{lines.join("\n")}</pre>}
    </div>
  );
}

const ROLES: Readonly<Record<string, string>> = { A: "link", BUTTON: "button", INPUT: "textbox", TEXTAREA: "textbox" };
const LONGEST_NAME = 60;

/**
 * Under a label, `control` is the field it belongs to. If that is another element than the target,
 * the result is empty and `withPress` adds no line. A label without a field, or no label at all,
 * passes.
 */
function pressedElement({ target }: Event): PressedElement {
  // A press on the words beside a box is followed by one on the box.
  if (!(target instanceof HTMLElement) || ![null, undefined, target].includes(target.closest("label")?.control))
    return {};
  const control = target.closest<HTMLElement>("a, button, input, textarea, [role]");
  const { type = "" } = (control ?? {}) as { type?: string };
  // An explicit role comes first, then the input's type, then its tag. The type must precede the
  // tag, or a checkbox would count as a textbox, like other inputs.
  const role = control?.role ?? (/^(checkbox|radio)$/.test(type) ? type : ROLES[control?.tagName ?? ""]);
  const label = (control as HTMLInputElement | null)?.labels?.[0]?.textContent;
  // An input has no text of its own, so without a label its name is empty and `withPress` falls
  // back to the test id.
  const name = (control?.ariaLabel ?? label ?? (control ?? target).textContent).trim();
  const testId = target.closest<HTMLElement>("[data-test]")?.dataset.test;
  // A whole paragraph names nothing.
  return { role, testId, name: name.length <= LONGEST_NAME && !name.includes("\n") ? name : undefined };
}
