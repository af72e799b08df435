import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { switchKnowledgeBase } from "#client/window/open_knowledge_base.ts";
import { router } from "#client/window/routes/page_router.ts";
import { AppContainer } from "#client/window/screen/app_container.tsx";
import { mount } from "#client/window/screen/mount.tsx";

const MissingKnowledgeBase = lazyComponent(
  async () => (await import("./missing_knowledge_base.tsx")).MissingKnowledgeBase,
);

/** For an address of another knowledge base. The tabs of this one stay as they are. */
export async function switchKBOrShowMissingKBErrorWithLoader(knowledgeBaseId: string): Promise<void> {
  const { path, context } = router.current();
  mount(AppContainer, { main: <CenteredSpinner /> });
  const isThere = await switchKnowledgeBase(knowledgeBaseId, path);
  if (!isThere && router.current().context === context) mount(AppContainer, { main: <MissingKnowledgeBase /> });
}
