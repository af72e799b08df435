import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { isKnownKnowledgeBase, switchKnowledgeBase } from "#client/window/open_knowledge_base.ts";
import { router } from "#client/window/routes/page_router.ts";
import { AppContainer } from "#client/window/screen/app_container.tsx";
import { mount } from "#client/window/screen/mount.tsx";

/** For an address of another knowledge base. The tabs of this one stay as they are. */
export async function switchKBOrShowMissingKBErrorWithLoader(knowledgeBaseId: string): Promise<void> {
  const { path, context } = router.current();
  // What the user is asked about goes on behind the question.
  if (unwrittenWork.questions().length === 0) mount(AppContainer, { main: <CenteredSpinner /> });
  const isLeaving = await switchKnowledgeBase(knowledgeBaseId, path);
  if (isLeaving || router.current().context !== context) return;
  const { MissingKnowledgeBase, returnToTab } = await import("./missing_knowledge_base.tsx");
  if (isKnownKnowledgeBase(knowledgeBaseId)) returnToTab();
  else mount(AppContainer, { main: <MissingKnowledgeBase /> });
}
