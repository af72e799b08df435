/*
 * Draws the flows of one onboarding version as rows of small phones, with an arrow between
 * neighbours. The version held in state goes through canvasFlows, and each page that comes back is
 * rendered by the same OnboardingFrame that real users get. What differs is the step: previewOf
 * makes one whose callbacks do nothing, so a slide can call them freely without moving on or
 * recording anything. Colour is picked by a row's index and shared by its heading, frames and
 * arrows.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { GENERAL_FLOW, type PhoneOnboardingRoutingState } from "../onboarding_flow.ts";
import { OnboardingFrame } from "../onboarding_frame.tsx";
import { march2026Onboarding, v2Onboarding } from "../onboarding_pages.tsx";
import type { OnboardingStep } from "../onboarding_step.ts";
import { canvasFlows } from "./canvas_flows.ts";

/**
 * Half of the 390 by 844 box that PhoneFrame lays a page out in. These two, that box and its
 * scale-50 have to change together, or pages are cut off or leave a gap.
 */
const FRAME_WIDTH = 195;
const FRAME_HEIGHT = 422;
/** Room between two phones, for the arrow. */
const GAP = 40;
/**
 * Indexed by the row's place without a check. The March definition has seven flows, which uses up
 * the seven hues; an eighth row would get undefined as its colour.
 */
const colors = ["blue", "red", "orange", "purple", "green", "yellow", "gray"].map((hue) => `var(--hue-${hue})`);

/** For developers: every page that somebody can come to on a phone, all at once. Nothing counts, and nothing is kept. */
export function OnboardingCanvas(): ReactElement {
  // The state is the definition object itself, and the segments carry the same objects as their
  // values, so no lookup from a name to a version is needed.
  const [definition, setDefinition] = useState(march2026Onboarding);
  return (
    <div className="h-full overflow-auto zq-clr-background-secondary">
      <div className="flex w-max min-w-full flex-col gap-9 px-8 py-6">
        <header className="sticky left-8 flex w-max items-center gap-6">
          <h1 className="font-semibold text-xl">Phone onboarding</h1>
          <SegmentedControl
            theme="pill"
            aria-label="Version"
            value={definition}
            segments={[
              { value: march2026Onboarding, label: "March 2026" },
              { value: v2Onboarding, label: "V2" },
            ]}
            onSelect={setDefinition}
          />
        </header>
        {canvasFlows(definition, Object.keys(definition.flows)).map(({ key, pages }, index) => (
          <section key={key} aria-label={key}>
            <h2 className="sticky left-8 mb-2 w-max font-semibold text-ui" style={{ color: colors[index] }}>
              {key}
            </h2>
            <div className="flex">
              {pages.map(({ label }, pageIndex) => (
                <div key={label} className="flex items-end">
                  {pageIndex > 0 && <FlowArrow color={colors[index]!} />}
                  <PhoneFrame flowKey={key} pageIndex={pageIndex} pageLabel={label} color={colors[index]!}>
                    <OnboardingFrame
                      definition={definition}
                      step={previewOf({ flow: key === GENERAL_FLOW ? null : key, flowProgress: pageIndex })}
                      onBack={nothing}
                      onSkip={nothing}
                    />
                  </PhoneFrame>
                </div>
              ))}
            </div>
          </section>
        ))}
      </div>
    </div>
  );
}

const nothing = () => undefined;

/**
 * Gives a slide enough answers to draw something sensible: a laptop, two topics, and reminders at
 * 9:00 on three days. The routing state has to name a page that exists in the definition, since
 * OnboardingFrame looks it up without a check.
 */
function previewOf(routingState: PhoneOnboardingRoutingState): OnboardingStep {
  return {
    isPreview: true,
    routingState,
    selectionState: {
      primaryDevice: "laptop",
      selectedFlows: ["Notes", "Quizzes"],
      selectedStudyReminders: { days: [1, 3, 5], hour: 9, minute: 0 },
    },
    updateSelectionState: nothing,
    advanceOnboardingPage: nothing,
    jumpOnboardingPages: nothing,
    startOnboardingFlow: nothing,
    recordOnboardingPageSeen: nothing,
    recordOnboardingButtonClick: nothing,
    recordUsage: nothing,
    // Answers false, as after a copy that failed, and leaves the developer's clipboard alone.
    copyText: async () => false,
    webSite: new URL(webAppBaseUrl || "https://kessaro.example"),
  };
}

interface PhoneFrameProps {
  flowKey: string;
  pageIndex: number;
  pageLabel: string;
  color: string;
  children: ReactNode;
}

/** A page as it stands on a phone, at half its size. */
function PhoneFrame({ children, color, flowKey, pageIndex, pageLabel }: PhoneFrameProps): ReactElement {
  // Places count from 0 in the code and from 1 for the reader: pageIndex 0 is shown as "1."
  const number = pageIndex + 1;
  return (
    <div style={{ width: FRAME_WIDTH }}>
      <Tooltip label={`${flowKey} #${number}: ${pageLabel}`}>
        <div className="mb-1 truncate text-[10px] leading-4" style={{ color }}>
          {number}. {pageLabel}
        </div>
      </Tooltip>
      <div
        className="overflow-hidden rounded-lg border-l-[3px] shadow-50"
        style={{ width: FRAME_WIDTH, height: FRAME_HEIGHT, borderColor: color }}
      >
        <div className="h-[844px] w-[390px] origin-top-left scale-50">{children}</div>
      </div>
    </div>
  );
}

function FlowArrow({ color }: { color: string }): ReactElement {
  // The row is aligned at the bottom, so the margin lifts the arrow to the middle of the frame,
  // whatever the label above it takes: (422 - 10) / 2 = 206. With a GAP of 40 the line runs from 4
  // to 30 and the head from 29 to its tip at 37, one unit over the line so that no crack shows.
  const height = 10;
  return (
    <svg aria-hidden width={GAP} height={height} style={{ marginBottom: (FRAME_HEIGHT - height) / 2 }} opacity="0.6">
      <path d={`M4 5H${GAP - 10}`} stroke={color} strokeWidth="2" />
      <path d={`M${GAP - 3} 5l-8 -5v10Z`} fill={color} />
    </svg>
  );
}
