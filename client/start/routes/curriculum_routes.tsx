/*
 * Defines the addresses of the curriculum and shows its screens, which come from curriculumScreens
 * and may be absent. The schedule, the chapter pages and the moderator pages all end in show,
 * which puts a screen up or says that there is none and goes back. The daily question instead
 * leaves its choices in FastSession around the opening of a lesson. Actions that wait compare the
 * router's context before and after, so that a slow answer does not disturb a page opened
 * meanwhile.
 */
import { type ComponentType, Suspense } from "react";
import { translate } from "#client/runtime/translate.ts";
import { isMcatModeratorAfterLoad } from "#client/settings/account/account_facts.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { router } from "#client/window/routes/page_router.ts";
import { makeRouteDefinitionTable, type RouteParams } from "#client/window/routes/route_table.ts";
import { showScreen } from "#client/window/screen/show_screen.tsx";
import { curriculumScreens } from "../needs.ts";
import { readIndex } from "./learning_parameters.ts";

type Screens = ReturnType<typeof curriculumScreens>;

/** The page gets the parameters of its address. */
const pages: readonly [name: string, path: string, screen: keyof Screens, isForModerators?: true][] = [
  ["MCATChapterQBank", "/mcat/chapter/:chapterId/questions", "MCATChapterQBankPage"],
  ["MCATChapterPretest", "/mcat/chapter/:chapterId/pretest", "MCATChapterPretestPage"],
  ["MCATAdmin.Lesson", "/mcat/admin/lesson/:lessonId", "MCATAdminLesson", true],
  ["MCATAdmin.LessonEditor", "/mcat/admin/lesson/:lessonId/edit", "MCATAdminPanelLessonEditor", true],
  ["MCATAdmin.Override", "/mcat/admin/override/:pipelineCacheId", "MCATModeratorToolingOverride", true],
];

export const curriculumRoutes = makeRouteDefinitionTable()
  .route({
    name: "MCATScheduleConfigure",
    path: "/mcat/schedule",
    title: "Curriculum",
    action(_, { section = "" }) {
      // An unknown section, or a registry without a list of sections, opens the page without a
      // jump.
      const isKnown = curriculumScreens().scheduleSections?.includes(section);
      show("MCATScheduleConfigurePage", isKnown ? { immediatelyJumpToSection: section } : {});
    },
  })
  .route({
    name: "MCATDailyQBankEmail",
    path: "/mcat/daily_question/:lessonId/:questionId/:answerIndex?",
    action: openDailyQuestion,
  });
for (const [name, path, screen, isForModerators] of pages) {
  curriculumRoutes.route({
    name,
    path,
    title: "Curriculum",
    async action(params, { resourceId }) {
      const { context } = router.current();
      // Pages without the flag skip the question about the account, and so do not wait for it.
      const isAllowed = !isForModerators || (await isMcatModeratorAfterLoad());
      // Neither the page nor the refusal may appear once the user has gone elsewhere during the
      // check.
      if (router.current().context !== context) return;
      // The parameters of the path are spread last, so they win over a resourceId from the query.
      if (isAllowed) return show(screen, { resourceId, ...params });
      toast.error(translate("Not allowed"));
      stayWhereTheUserWas();
    },
  });
}

function show(name: keyof Screens, props: object): void {
  const Screen = curriculumScreens()[name] as ComponentType<any> | undefined;
  if (Screen) {
    showScreen(
      <Suspense>
        <Screen {...props} />
      </Suspense>,
    );
    return;
  }
  toast.error(translate("The curriculum is not on this computer."));
  stayWhereTheUserWas();
}

/** Nothing has taken the place of what is on screen: its address comes back. */
function stayWhereTheUserWas(): void {
  if (router.canGoBack) router.back();
  else router.redirect("/");
}

/** The question of the day, from a letter. Whoever has answered it there finds that answer given. */
async function openDailyQuestion({ answerIndex, lessonId = "", questionId }: RouteParams): Promise<void> {
  const { context } = router.current();
  const lesson = await curriculumScreens().findLesson?.(lessonId);
  if (router.current().context !== context) return;
  // Also the way out when the registry has no findLesson at all.
  if (!lesson) {
    router.redirect("/");
    toast.error(translate("Lesson not found"));
    return;
  }
  // Set before the lesson opens, so that the question is already there for whatever reads it
  // during the opening.
  FastSession.forceOpenSpecificQBankQuestionId.set(questionId);
  const answer = readIndex(answerIndex);
  // 0 stands for no answer, as readIndex gives it for a missing or unreadable part: an address
  // ending in /3 stores 3, one without the last part stores nothing.
  if (answer !== 0) FastSession.forceOpenSpecificQBankQuestionAnswerIndex.set(answer);
  await lesson.open();
  // Whatever opens as a source shows its PDF first.
  FastSession.openLearningPageTab.set("MCATQBank");
  recordUsage("MCATClickedOnDailyQbankEmail");
}
