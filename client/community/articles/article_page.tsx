import { type ReactElement, useEffect, useRef, useState } from "react";
import { mountOutline } from "#client/editor/outline/mount_outline.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { messageOf } from "#client/runtime/message_of.ts";
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FileIcon } from "#client/ui/icons/icons.ts";
import { askForWord } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { reportArticle } from "../requests/article_requests.ts";
import { type LoadedArticle, loadArticle } from "./open_article.ts";
import { saveSharedItemToNotes } from "./saved_items.ts";

/** What a link to a shared document opens. */
export function ArticlePage({ articleId }: { articleId: string }): ReactElement {
  const [loaded, setLoaded] = useState<LoadedArticle | { failure: string }>();
  useEffect(() => {
    let isWanted = true;
    const loading = loadArticle({ articleId });
    loading.then(
      (article) => isWanted && setLoaded(article),
      (error) => {
        console.warn("A shared article could not be loaded", error);
        if (isWanted) setLoaded({ failure: translate("Failed to load this shared article.") });
      },
    );
    return () => {
      isWanted = false;
      loading.then(({ close }) => close()).catch(() => {});
    };
  }, [articleId]);
  if (!loaded) return <CenteredSpinner />;
  if ("failure" in loaded)
    return (
      <EmptyState icon={FileIcon} title={loaded.failure}>
        {translate("It may not be shared any more.")}
      </EmptyState>
    );
  return <Article article={loaded} />;
}

function Article({ article }: { article: LoadedArticle }): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  const lines = useRef<HTMLDivElement>(null);
  const canSave = useReactive(() => !isSignedOut(), [], "isSignedIn");
  useEffect(() => {
    const outline = mountOutline(lines.current!, {
      notes: getZibNotes(article.localPseudoKnowledgeBaseId),
      rootId: article.articleVersion.rootZibId,
      scroller: scroller.current!,
      focusId: [{ type: FocusContext.PublishedKnowledgeBase, key: article.articleVersion._id }],
      readOnly: true,
    });
    return () => outline.dispose();
  }, [article]);
  const save = useAsyncAction(async () => {
    try {
      await saveSharedItemToNotes({ type: "article", id: article.id });
    } catch (error) {
      toast.error(messageOf(error));
    }
  });
  const report = async () => {
    const reason = await askForWord(translate("What is wrong with it?"), {
      title: translate("Report"),
      acceptButtonLabel: translate("Report"),
    });
    if (!reason?.trim()) return;
    try {
      await reportArticle(article.id, reason.trim());
      toast.success(translate("Thank you. Somebody will look at it."));
    } catch (error) {
      toast.error(messageOf(error));
    }
  };
  return (
    <div ref={scroller} className="h-full overflow-y-auto px-6 pt-11 pb-20 [container-type:size]">
      <div className="mx-auto max-w-[720px]">
        <header className="mb-5 flex items-start gap-3">
          <h1 className="min-w-0 flex-1 font-bold text-2xl">{article.title}</h1>
          <Button kind="quiet" onClick={() => void report()}>
            {translate("Report")}
          </Button>
          {canSave && (
            <Button kind="primary" isLoading={save.isLoading} onClick={() => void save.run()}>
              {translate("Save to my notes")}
            </Button>
          )}
        </header>
        <div ref={lines} className="outline" />
      </div>
    </div>
  );
}
