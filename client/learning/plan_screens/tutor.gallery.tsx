/*
 * Samples of the tutor's and the curriculum's interface parts, gathered as one gallery page. Each
 * sample pairs a name with a function that gives its element, so the parts are built when a sample
 * is shown and not when the module loads. They run on fixed values and callbacks that do nothing,
 * apart from the ask button, which keeps a state of its own, and the legend, which reads the list
 * of AI flows.
 */
import { type ReactElement, useState } from "react";
import { getAiFlowLegend } from "#client/ai_calls/runs/flow_legend.ts";
import {
  SentenceExplanationSkeleton,
  TutorChatBubble,
  TutorChatSuggestionCard,
} from "#client/ui/display/tutor_chat.tsx";
import type { GalleryPage } from "#client/ui/gallery/gallery_page.ts";
import { FileIcon } from "#client/ui/icons/icons.ts";
import { InteractiveLearnDesktopReadingAnimation } from "#client/ui/mascot/reading_mascot.tsx";
import { TutorReplyChip, TutorStepsDisclosure } from "../lessons/tutor/conversation/reply_parts.tsx";
import { LessonPhoneAskButton } from "../lessons/tutor/conversation/tutor_conversation_view.tsx";
import {
  MCATDailyXPProgress,
  MCATGoNextLessonWidget,
  MCATSidebarLink,
  WHATS_ON_THE_MCAT,
} from "../reading/curriculum_widgets.tsx";
import { SectionProgressRow } from "./overview/learning_overview.tsx";

const nothing = () => {};
/**
 * The index becomes the id as a string, so the three steps have the ids "0", "1" and "2".
 */
const steps = ["Read your notes", "Looked over the board", "Found a picture"].map((text, id) => {
  return { id: `${id}`, text, hasFailed: false };
});

/**
 * With satisfies, the object is checked against GalleryPage and still keeps its own inferred type.
 */
export default {
  title: "Tutor",
  samples: [
    {
      name: "What the tutor says by itself",
      // The start callback is async because it stands in for work that can be awaited; it resolves
      // at once.
      show: () => (
        <div className="flex max-w-[420px] flex-col gap-3">
          <TutorChatBubble>What do you want to study today?</TutorChatBubble>
          <TutorChatSuggestionCard
            thumbnail={<FileIcon size={28} />}
            detail="Exam in 5 days"
            title="Membrane transport"
            buttonLabel="Start"
            startDataTest="Gallery"
            onStart={async () => {}}
          />
        </div>
      ),
    },
    {
      name: "Replies",
      // Both disclosures share the same list: the first gets all three steps, the second only
      // "Read your notes", to show the case of a single step. The chips show a finished reply with
      // a preview, and a busy one whose preview is still empty.
      show: () => (
        <div className="flex max-w-[420px] flex-col gap-3">
          <TutorStepsDisclosure steps={steps} />
          <TutorStepsDisclosure steps={steps.slice(0, 1)} />
          <TutorReplyChip preview="It holds the DNA, within two membranes." isBusy={false} onOpen={nothing} />
          <TutorReplyChip preview="" isBusy onOpen={nothing} />
        </div>
      ),
    },
    { name: "An explanation is being written", show: () => <SentenceExplanationSkeleton /> },
    { name: "On phones", show: AskButton },
    { name: "Reading", show: () => <InteractiveLearnDesktopReadingAnimation /> },
    { name: "Progress of a source", show: () => <SectionProgressRow finished={3} total={8} updatedAt={0} /> },
    {
      name: "MCAT curriculum",
      // The progress stands at 30 of 50, so the bar is seen partly filled. The last entry is a
      // ready value placed as it is, not a component.
      show: () => (
        <div className="flex max-w-[420px] flex-col gap-4">
          <MCATSidebarLink onOpen={nothing} />
          <MCATDailyXPProgress xp={30} goal={50} />
          <MCATGoNextLessonWidget chapter="Biochemistry" title="Enzymes and their inhibitors" onOpen={nothing} />
          {WHATS_ON_THE_MCAT}
        </div>
      ),
    },
    { name: "Ways of data through a call of AI", show: () => <AiFlowLegend /> },
  ],
} satisfies GalleryPage;

/**
 * Being a function declaration, it is hoisted, so the samples above can name it. It is a component
 * of its own because it needs a hook.
 */
function AskButton(): ReactElement {
  const [isEmphasized, setEmphasized] = useState(false);
  // Each press flips the emphasis, so both looks can be seen in one sample.
  return <LessonPhoneAskButton emphasized={isEmphasized} onClick={() => setEmphasized(!isEmphasized)} />;
}

/**
 * The colour of an entry comes with the data, so it goes into an inline style, while the fixed
 * looks are classes.
 */
function AiFlowLegend(): ReactElement {
  return (
    <ul className="flex flex-col gap-1 text-ui">
      {getAiFlowLegend().map(({ id, name, color }) => (
        <li key={id} className="flex items-center gap-2">
          <span className="size-2.5 rounded-full" style={{ backgroundColor: color }} />
          {name}
        </li>
      ))}
    </ul>
  );
}
