import { studySession } from "#client/cards/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { BookFilledIcon } from "#client/ui/icons/icons.ts";
import { newDocumentKinds } from "#client/ui/registries/new_document_kinds.ts";
import { provide } from "#libs/shared/service.ts";
import { learningSession } from "./session/session_store.ts";

export function provideCourses(): void {
  provide(studySession, {
    current() {
      const session = learningSession.current();
      const isRunning = session && session.stage !== "ended";
      return isRunning ? { id: session.id, knowledgeBaseId: currentKnowledgeBaseId() } : undefined;
    },
    appendActivity: learningSession.appendActivity,
    awardXP: async (count) => (await import("./timer/timer_store.ts")).studyTimer.awardXP(count),
  });
  newDocumentKinds.add({
    getLabel: () => translate("New course"),
    icon: BookFilledIcon,
    create: async () => (await import("./home/new_course.ts")).askForNewCourse(),
  });
}
