/*
 * Registers what courses offer to the rest of the app: the running study session, the course
 * scope, a listener for added sources and a kind of new document. Most of the work sits behind
 * `import()` and loads at first use. `learningSession` is imported directly because `current` has
 * to answer at once, without a promise.
 */
import { studySession } from "#client/cards/needs.ts";
import { sourceAdded } from "#client/model/documents/sources.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { BookOpenTextIcon } from "#client/ui/icons/icons.ts";
import { courseScope } from "#client/ui/registries/course_scope.ts";
import { newDocumentKinds } from "#client/ui/registries/new_document_kinds.ts";
import { provide } from "#libs/shared/service.ts";
import { learningSession } from "./session/session_store.ts";

export function provideCourses(): void {
  provide(studySession, {
    current() {
      const session = learningSession.current();
      // A session that has ended can still be the current one, but counts as none here.
      const isRunning = session && session.stage !== "ended";
      return isRunning ? { id: session.id, knowledgeBaseId: currentKnowledgeBaseId() } : undefined;
    },
    // Without a detail the joined text would end in a space, so it is trimmed.
    appendActivity: (text, { detail = "" }) => learningSession.appendActivity(`${text} ${detail}`.trim()),
    awardXP: async (count) => (await import("./timer/timer_store.ts")).studyTimer.awardXP(count),
    async awardXPFromAnswer(answer) {
      // It may be gone before the rest has loaded.
      const place = answer?.getBoundingClientRect();
      await (await import("./timer/lesson_reward.ts")).animateLessonReward(place);
    },
  });
  const loadScope = () => import("./scope/scope_menu.tsx");
  provide(courseScope, {
    Menu: lazyComponent(async () => (await loadScope()).CourseScopeMenu, null),
    Matches: lazyComponent(async () => (await loadScope()).CourseScopeMatches, null),
    rulesForQuiz: async (source) => (await import("./scope/quiz_rules.ts")).getCourseRulesForQuiz(source),
  });
  sourceAdded.addListener(async ({ source, ...read }) => {
    // Read without tracking, so whatever adds a source does not come to depend on this setting.
    // While it is off, the extraction is not even loaded.
    if (Tracker.nonreactive(isAiTutorEnabled)) {
      (await import("./schedule/extract_todos.ts")).extractClassTodosIfEnabled(source, read);
    }
  });
  newDocumentKinds.add({
    getLabel: () => translate("New course"),
    icon: BookOpenTextIcon,
    create: async () => (await import("./home/new_course.ts")).askForNewCourse(),
  });
}
