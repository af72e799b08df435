/*
 * Renders the developer panel as a column of collapsible sections driven by the `sections` table.
 * `DevToolBox` turns each entry into a `DevToolBoxSection`, which decides whether the entry's
 * `Body` is mounted. The open state sits in a `FastSession.debug` flag where the entry names one,
 * and otherwise in the section's own React state. Bodies that belong to the page around the panel
 * are looked up through `pageInside`, so the panel doesn't import them.
 */
import { type ComponentType, type ReactElement, type ReactNode, Suspense, useState } from "react";
import { FastSession } from "#client/settings/fast_session.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronDownIcon, ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { surroundingWindow } from "#client/ui/needs.ts";
import { AiCallsView } from "./ai_calls_section.tsx";
import { EditorStateView, FocusedZibView, FocusView, OutlineMountMap } from "./editor_sections.tsx";
import { pageInside } from "./needs.ts";
import { PipelineRunsView } from "./pipeline_runs_section.tsx";
import { NavigationHistoryView, RecentTrackablesView, UndoStackView } from "./usage_sections.tsx";
import { ExperimentsView, LocksView, PerformanceView } from "./work_sections.tsx";

/** Flags that hold whether a section is open, for as long as the page lives. */
type DebugFlag = "componentFocus" | "zibData" | "performanceDevTool" | "undoStack";

/**
 * `containerId` is both the DOM id and the React key, so it must be unique in the table. Without a
 * `fastSessionKey` the section forgets that it was open as soon as the panel unmounts.
 */
interface Section {
  label: string;
  containerId: string;
  fastSessionKey?: DebugFlag;
  Body: ComponentType;
}

/**
 * The order here is the order on screen. The two bodies that go through `FromPage` are wrapped in
 * arrow functions at module level, which keeps their identity stable; made during a render, they
 * would be new component types each time and would remount.
 */
const sections: readonly Section[] = [
  { label: "Focus", containerId: "devtool-box-focus", fastSessionKey: "componentFocus", Body: FocusView },
  { label: "Editor", containerId: "devtool-box-editor", Body: EditorStateView },
  { label: "Focused Bullet", containerId: "devtool-box-zib", fastSessionKey: "zibData", Body: FocusedZibView },
  { label: "Mounted lines", containerId: "devtool-box-outline", Body: OutlineMountMap },
  { label: "Undo", containerId: "devtool-box-undo", fastSessionKey: "undoStack", Body: UndoStackView },
  { label: "Navigation", containerId: "devtool-box-navigation", Body: NavigationHistoryView },
  { label: "Locks", containerId: "devtool-box-locks", Body: LocksView },
  {
    label: "Performance",
    containerId: "devtool-box-performance",
    fastSessionKey: "performanceDevTool",
    Body: PerformanceView,
  },
  { label: "Practice", containerId: "devtool-box-queue", Body: () => <FromPage part="QueueView" /> },
  { label: "AI calls", containerId: "devtool-box-ai-calls", Body: AiCallsView },
  { label: "Pipelines", containerId: "devtool-box-pipelines", Body: PipelineRunsView },
  { label: "Plugins", containerId: "devtool-box-plugins", Body: () => <FromPage part="PluginsView" /> },
  { label: "Usage events", containerId: "devtool-box-trackables", Body: RecentTrackablesView },
  { label: "Experiments", containerId: "devtool-box-experiments", Body: ExperimentsView },
  { label: "Floating tools", containerId: "devtool-box-floating-tools", Body: FloatingToolsView },
  { label: "Phone onboarding", containerId: "devtool-box-phone-onboarding", Body: PhoneOnboardingView },
];

/** Everything that the page knows of itself. */
export function DevToolBox(): ReactElement {
  // `<Body />` is only an element at this point. React mounts it when the section renders its
  // children, so the hooks and timers of a closed section don't run.
  return (
    <div className="h-full select-text overflow-y-auto px-3 pb-6 text-sm">
      {sections.map(({ Body, ...section }) => (
        <DevToolBoxSection key={section.containerId} {...section}>
          <Body />
        </DevToolBoxSection>
      ))}
    </div>
  );
}

/**
 * `Body` is left out because the section receives it already rendered, as `children`.
 */
interface DevToolBoxSectionProps extends Omit<Section, "Body"> {
  className?: string;
  children: ReactNode;
}

function DevToolBoxSection(props: DevToolBoxSectionProps): ReactElement {
  const { label, containerId, className = "", fastSessionKey, children } = props;
  // Called even when there is a flag, since hooks must run in the same order on each render; with
  // a flag this state just stays false.
  const [isOpenHere, setOpenHere] = useState(false);
  const flag = fastSessionKey && FastSession.debug[fastSessionKey];
  // The flag wins and the local state is the fallback. A click writes to the same one of the two
  // that is read here: with a flag, `flag.set(!isOpen)`, otherwise `setOpenHere(!isOpen)`. Both
  // are dependencies, so the reading is made anew when the local state flips.
  const isOpen = useReactive(() => flag?.get() ?? isOpenHere, [flag, isOpenHere], `DevToolBox-${label}`);
  const Chevron = isOpen ? ChevronDownIcon : ChevronRightIcon;
  return (
    <section id={containerId} className="border-b py-2">
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex w-full items-center gap-1.5 font-semibold text-xs"
        onClick={() => (flag ? flag.set(!isOpen) : setOpenHere(!isOpen))}
      >
        <Chevron size={14} />
        {label}
      </button>
      {isOpen && <div className={`mt-2 flex flex-col gap-2 ${className}`}>{children}</div>}
    </section>
  );
}

/**
 * These boxes only write settings. `FloatingTools` reads the same two and mounts or removes the
 * tools in the corner, so the tools stay when this section is closed. `NOT_FOR_UNDO` goes along
 * with both writes. Comparing with `true` gives the checkbox a plain boolean even if a setting has
 * no value.
 */
function FloatingToolsView(): ReactElement {
  const { openProfiler, testRecorder } = UserDataStore;
  const [hasProfiler, hasRecorder] = [openProfiler.useHook(), testRecorder.isOpen.useHook()];
  return (
    <>
      <Checkbox
        label="Profiler: frames, slow answers and long tasks"
        checked={hasProfiler === true}
        onChange={(isOn) => void openProfiler.set(isOn, NOT_FOR_UNDO)}
      />
      <Checkbox
        label="Test recorder: writes down what you press"
        checked={hasRecorder === true}
        onChange={(isOn) => void testRecorder.isOpen.set(isOn, NOT_FOR_UNDO)}
      />
    </>
  );
}

function PhoneOnboardingView(): ReactElement {
  return (
    <Button
      size="small"
      className="self-start"
      onClick={() => surroundingWindow().goToPath("/mobile_onboarding_canvas")}
    >
      Show all pages
    </Button>
  );
}

function FromPage({ part }: { part: "PluginsView" | "QueueView" }): ReactElement {
  // The views are optional: without one the section stays empty. `Suspense` has no fallback, so a
  // view that still loads shows nothing here and doesn't suspend the rest of the panel.
  const View = pageInside()[part];
  return <Suspense>{View && <View />}</Suspense>;
}
