/*
 * Keeps one tutor conversation for each summary and draws it as a column or, on a phone, as a
 * button with a sheet. An effect creates the conversation, holds it in local state for drawing and
 * puts it in `tutorBesideSummary` for others to reach. Its cleanup takes both back when the
 * summary changes or the component goes.
 */
import { type ReactElement, useEffect, useState } from "react";
import { captureAIAgentContextSnapshot } from "#client/ai_agent/contexts/page_contexts.ts";
import { translate } from "#client/runtime/translate.ts";
import { BottomSheet } from "#client/ui/sheets/bottom_sheet.tsx";
import { Env } from "#libs/shared/env.ts";
import { TutorConversation } from "../../lessons/tutor/conversation/tutor_conversation.ts";
import {
  LessonPhoneAskButton,
  TutorConversationView,
} from "../../lessons/tutor/conversation/tutor_conversation_view.tsx";
import { tutorBesideSummary } from "./summary_states.ts";

/** Beside the summary on screen, and on a phone in a sheet. What is read there the tutor knows as it knows all of the screen. */
export function TutorBesideSummary({ summaryId }: { summaryId: string }): ReactElement | null {
  const [tutor, setTutor] = useState<TutorConversation>();
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    // Handed over as a function, so the screen is captured when the conversation asks, not when it
    // begins.
    const captureContext = () => captureAIAgentContextSnapshot();
    const begun = new TutorConversation({ id: `learn-summary:${summaryId}`, keepsDraft: true, captureContext });
    setTutor(begun);
    tutorBesideSummary.set(begun);
    return () => {
      // Another instance may have put its own conversation there by now, and that one must stay.
      if (tutorBesideSummary.getNonReactive() === begun) tutorBesideSummary.set(undefined);
      begun.dispose();
    };
  }, [summaryId]);
  // The effect runs after the first drawing, so there is no conversation yet at that point.
  if (!tutor) return null;
  const view = <TutorConversationView tutor={tutor} placeholder={translate("Ask Zibby about this summary")} />;
  if (!Env.mobile.mode.isPhone) {
    return (
      <aside
        aria-label={translate("Tutor")}
        className="flex shrink-0 flex-col justify-end border-t p-3 @min-[880px]/withTutor:w-[340px] @min-[880px]/withTutor:border-s @min-[880px]/withTutor:border-t-0 print:hidden"
      >
        {view}
      </aside>
    );
  }
  // Closing ends the voice but not the conversation, which is still there when the sheet opens
  // again.
  const fold = () => {
    tutor.stopVoice();
    setOpen(false);
  };
  return (
    <div className="flex shrink-0 justify-center border-t p-2">
      <LessonPhoneAskButton emphasized={false} onClick={() => setOpen(true)} />
      <BottomSheet open={isOpen} onClose={fold}>
        <div className="p-3">{view}</div>
      </BottomSheet>
    </div>
  );
}
