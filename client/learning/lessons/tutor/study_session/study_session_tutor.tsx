/*
 * Shows a round button at the edge of the page that opens into a small window with a conversation.
 * The conversation is kept in a module variable and not in the component, so it survives folding
 * and unmounting; the component only stops the voice. Opening fetches the tutor for the given id,
 * and from the home page there are also shortcuts to a study session and to PDFs.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { captureAIAgentContextSnapshot } from "#client/ai_agent/contexts/page_contexts.ts";
import { studySession } from "#client/cards/needs.ts";
import { pages } from "#client/model/decks/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { TutorConversation } from "../conversation/tutor_conversation.ts";
import { TutorConversationView } from "../conversation/tutor_conversation_view.tsx";
import type { StudySessionTutorOptions } from "./where_shown.ts";

/** Lessons, quizzes and practice have tutors of their own. After them, what was said is there again. */
let latest: { tutorId: string; tutor: TutorConversation } | undefined;

/**
 * Keeps one conversation at most. The same id gets it back; another id disposes of it first. Going
 * from A to B and back to A therefore begins an empty one for A.
 */
function tutorOf(tutorId: string): TutorConversation {
  if (latest?.tutorId !== tutorId) {
    latest?.tutor.dispose();
    // A function, so the snapshot shows the page at the time of the call and not the one where the
    // tutor was made.
    const captureContext = () => captureAIAgentContextSnapshot();
    latest = { tutorId, tutor: new TutorConversation({ id: "study-session", keepsDraft: true, captureContext }) };
  }
  return latest.tutor;
}

/** Goes with the student from page to page. Folded it is only Zibby at the edge. */
export function StudySessionTutor({ tutorId, home, onStudyPage, aboveTabBar }: StudySessionTutorOptions): ReactElement {
  const [isOpen, setOpen] = useState(false);
  // Empty until the first opening, so a student who never opens the window causes no conversation
  // to be made.
  const [tutor, setTutor] = useState<TutorConversation>();
  // Stops the voice on unmount or when another tutor takes its place. It must not dispose, since
  // the module variable still holds the conversation for the next mount.
  useEffect(() => () => tutor?.stopVoice(), [tutor]);
  const open = () => {
    setTutor(tutorOf(tutorId));
    setOpen(true);
  };
  const field = useRef<HTMLTextAreaElement>(null);
  // The field exists only while the window is open, so the focus has to wait until that render is
  // done.
  useEffect(() => {
    if (isOpen) field.current?.focus();
  }, [isOpen]);
  const isStudying = useReactive(() => studySession().current() !== undefined, [], "StudySessionTutor");
  const edge = aboveTabBar ? "bottom-20" : "bottom-4";
  if (!isOpen || !tutor) {
    return (
      <button
        type="button"
        aria-label={translate("Ask Zibby")}
        title={translate("Ask Zibby")}
        className={`fixed end-4 z-10 grid size-14 place-items-center rounded-full border shadow-10 transition-opacity zq-clr-background-elevated hover:zq-clr-border-strong ${edge} ${onStudyPage ? "" : "opacity-70 hover:opacity-100"}`}
        onClick={trackClick("session", "StudySessionTutor", "Open Study Session Tutor", open)}
      >
        <GraduationCapMascot size={34} decorative />
      </button>
    );
  }
  return (
    <div
      className={`fixed end-4 z-10 flex w-[400px] max-w-[calc(100vw-32px)] flex-col gap-2 rounded-lg p-2 shadow-50 zq-clr-background-secondary ${edge}`}
    >
      {home && (
        <div className="flex flex-wrap gap-1.5 px-1 pt-1">
          <Button
            size="small"
            className="rounded-full!"
            onClick={() => pages().open(isStudying ? "Next.learningSession" : "Next.startLearningSession", {})}
          >
            {isStudying ? translate("Back to my study session") : translate("Start a study session")}
          </Button>
          <Button size="small" className="rounded-full!" onClick={() => pages().open("Next.aiTutor", {})}>
            {translate("Study my PDFs")}
          </Button>
        </div>
      )}
      <TutorConversationView
        tutor={tutor}
        placeholder={translate("Ask Zibby")}
        field={{ ref: field }}
        onCollapse={() => {
          // Folding leaves the component mounted, so the cleanup above does not run and the
          // microphone has to be stopped here.
          tutor.stopVoice();
          setOpen(false);
        }}
      />
    </div>
  );
}
