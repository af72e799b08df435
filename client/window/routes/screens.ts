import { translate } from "#client/runtime/translate.ts";
import {
  BookOpenTextIcon,
  HelpDocsOutlineIcon,
  LayersIcon,
  LightbulbOutlineIcon,
  NotesIcon,
  SettingsIcon,
  SidebarCalendarIcon,
  SidebarSearchIcon,
  SquareCheckIcon,
  TagIcon,
  TextDocumentIcon,
  TrashIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { isFlashcardsRoute } from "./current_route.ts";
import { router } from "./page_router.ts";

/** How the tab of a screen looks that shows no documents, by the name of its route. */
const iconsByRoute: Record<string, Icon> = {
  Calendar: SidebarCalendarIcon,
  Cards: LayersIcon,
  Flashcards: LayersIcon,
  LearningHub: LightbulbOutlineIcon,
  Next: BookOpenTextIcon,
  Notes: NotesIcon,
  Search: SidebarSearchIcon,
  Settings: SettingsIcon,
  Tags: TagIcon,
  Todos: SquareCheckIcon,
  Trash: TrashIcon,
  Tutorials: HelpDocsOutlineIcon,
};

export function screenOf(path: string): { title: string; icon: Icon } {
  const { name = "", title = "" } = router.definitionAt(path) ?? {};
  return { title: translate(title), icon: iconsByRoute[name.split(".")[0]] ?? TextDocumentIcon };
}

const LEARNING_ROUTES = new Set([
  "OneByOneTextPracticeExamPDF",
  "LearnSummary",
  "LearnMCQ",
  "Next.quiz",
  "NeedToLearnQueue",
]);

/** Reactive. What the tabs of the right sidebar go by when they decide whether they are listed. */
export function getRightSidebarRouteInfo() {
  const { name = "", path } = router.current();
  const kinds = {
    isDocumentRoute: name.endsWith("TabIdDocumentTree.show"),
    isFlashcardsRoute: isFlashcardsRoute(),
    isLearningPageRoute: name.startsWith("FlashcardSource"),
    isAiLearningPageRoute: path.startsWith("/science_of_learning/"),
  };
  return { ...kinds, enableAIChatOnRoute: Object.values(kinds).includes(true) || LEARNING_ROUTES.has(name) };
}
