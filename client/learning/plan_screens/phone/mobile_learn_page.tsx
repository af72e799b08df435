/*
 * Shows the learning tools for one source on a phone. It looks up what was opened and then a
 * recording, which may be the opened item itself or one of its sources. A recording without a
 * transcript first gets a screen of its own, and when that is settled the tools appear with their
 * tabs below. They then work on the recording, even if its notes were opened. The settled flag and
 * the chosen tool are component state and start afresh when the page is mounted again.
 */
import { type ReactElement, useEffect, useState } from "react";
import { openAIChat } from "#client/ai_agent/open_chat.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  BookOpenTextIcon,
  LearnPdfReviewQuizIcon,
  LightbulbOutlineIcon,
  TextDocumentIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { sourceOnScreen } from "../../needs.ts";
import { countPhoneStep } from "../../plan/state/phone_steps.ts";
import { SourceSummaryTab } from "../../reading/source_summary/source_summary_panel.tsx";
import { PanelOfSource } from "../panel/learn_pdf_panel.tsx";
import { PlanMenu } from "../panel/panel_menu.tsx";
import { QuizzesOfSource } from "../source_page/quizzes_tab.tsx";
import { RecordingWithoutWords } from "./recording_without_words.tsx";

const { AudioRecording } = BuiltInPowerupCode;

/** All that can be learnt from a source, on the whole screen. */
export function MobileLearnPage({ zibId }: { zibId: string }): ReactElement {
  // Needed for a recording that is kept without words: `hasWords` stays false for it, and without
  // this flag the same question would come back on the next render.
  const [isSettled, setSettled] = useState(false);
  const { source, recording } = useReactive(
    () => {
      // Read inside `useReactive`, so the page is drawn again once the source is found. Until then
      // the search for a recording is skipped and the spinner stands.
      const source = getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId);
      return { source, recording: source && findRecording(source) };
    },
    [zibId],
    "mobileLearn",
  );
  if (!source) return <CenteredSpinner />;
  if (recording && !isSettled && !hasWords(recording)) {
    // Getting words and keeping the recording without them both lead on to the tools, so one
    // callback serves for the two.
    const settle = () => setSettled(true);
    return <RecordingWithoutWords recording={recording} zibId={zibId} onWords={settle} onKeep={settle} />;
  }
  return <LearningTools source={recording ?? source} />;
}

type Tool = "sections" | "quizzes" | "summary";
/**
 * A tool added to `Tool` needs a name here too, since the effect below looks it up for the count.
 */
const stepOfTool = { sections: "LearnTabOpened", quizzes: "QuizTabOpened", summary: "SummaryTabOpened" } as const;

/** What stands in tabs beside a source, one at a time. */
function LearningTools({ source }: { source: ZibObject }): ReactElement {
  const [tool, setTool] = useState<Tool>("sections");
  // Runs on the first render as well, so opening the page already counts as `LearnTabOpened`.
  // After that each change of tab counts once, and pressing the chosen tab again counts nothing.
  useEffect(() => countPhoneStep(stepOfTool[tool]), [tool]);
  // The summary tab is given no source as a prop, so it is offered only while the source on screen
  // has the same id as this one.
  const { canAsk, hasSummary } = useReactive(
    () => ({ canAsk: isAiTutorEnabled(), hasSummary: sourceOnScreen().current()?._id === source._id }),
    [source],
    "learningTools",
  );
  // Makes a tab that switches `tool`. The AI Tutor isn't made with it, because it opens a chat and
  // leaves the chosen tool as it was.
  const tabOf = (id: Tool, label: string, icon: Icon) => (
    <ToolTab icon={icon} label={label} isChosen={tool === id} onPress={() => setTool(id)} />
  );
  return (
    <div className="flex h-full flex-col">
      <div className="@container relative min-h-0 flex-1 overflow-auto">
        {tool === "sections" && (
          <>
            <PanelOfSource source={source} />
            {/* Beside the panel it stands in the bar above. */}
            <div className="absolute end-3 top-3">
              <PlanMenu source={source} />
            </div>
          </>
        )}
        {tool === "quizzes" && <QuizzesOfSource source={source} />}
        {tool === "summary" && <SourceSummaryTab />}
      </div>
      <nav aria-label={translate("Learning tools")} className="flex shrink-0 border-t">
        {tabOf("sections", translate("Sections"), BookOpenTextIcon)}
        {tabOf("quizzes", translate("Quizzes"), LearnPdfReviewQuizIcon)}
        {hasSummary && tabOf("summary", translate("Summary"), TextDocumentIcon)}
        {canAsk && <ToolTab icon={LightbulbOutlineIcon} label={translate("AI Tutor")} onPress={openAIChat} />}
      </nav>
    </div>
  );
}

interface ToolTabProps {
  icon: Icon;
  label: string;
  /** Nothing for what opens over the page. */
  isChosen?: boolean;
  onPress(): void;
}

/**
 * When `isChosen` is left out, React writes no `aria-pressed`, so the button is announced as a
 * plain one and not as a toggle.
 */
const ToolTab = ({ icon: Sign, isChosen, label, onPress }: ToolTabProps) => (
  <button
    type="button"
    aria-pressed={isChosen}
    className={`flex min-w-0 flex-1 flex-col items-center gap-0.5 py-2 text-xs ${isChosen ? "zq-clr-content-accent" : "zq-clr-content-secondary"}`}
    onClick={onPress}
  >
    <Sign size={22} />
    <span className="max-w-full truncate">{label}</span>
  </button>
);

/** It may have been opened through its notes. */
const findRecording = (zib: ZibObject): ZibObject | undefined =>
  [zib, ...zib.getSources()].find((each) => each.hasPowerup(AudioRecording));

const hasWords = (recording: ZibObject) =>
  recording.getPowerupPropertyBoolean(AudioRecording, PowerupSlotCodes.AudioRecording.HasTranscript);
