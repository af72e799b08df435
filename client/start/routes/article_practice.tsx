/*
 * Loads a shared article by its id and hands it to the queue page, which practises its cards as
 * one deck. A single state value tells the stages apart: undefined while loading, "failed" after a
 * rejection, otherwise the article. The effect owns what it has loaded and gives it back when the
 * id changes or the page goes away.
 */
import { type ReactElement, useEffect, useState } from "react";
import { type LoadedArticle, loadArticle } from "#client/community/articles/open_article.ts";
import { QueuePage } from "#client/queue/lazy_queue.tsx";
import { openPractices } from "#client/queue/practice/open_practices.ts";
import { translate } from "#client/runtime/translate.ts";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { FileIcon } from "#client/ui/icons/icons.ts";

/** All cards of a shared document. Its notes are in memory for as long as they are practised. */
export function ArticlePractice({ articleId }: { articleId: string }): ReactElement {
  const [loaded, setLoaded] = useState<LoadedArticle | "failed">();
  useEffect(() => {
    // Belongs to this run of the effect: a result that comes after the cleanup must not set the
    // state.
    let isWanted = true;
    const loading = loadArticle({ articleId });
    loading.then(
      (article) => isWanted && setLoaded(article),
      (error) => {
        console.warn("The cards of a shared article could not be loaded", error);
        if (isWanted) setLoaded("failed");
      },
    );
    return () => {
      isWanted = false;
      const practice = openPractices.getNonReactive().find(({ props }) => props.article?.id === articleId);
      // The last answer is written behind the end.
      const written = practice?.queue.answers.settled();
      // Going through the load itself also closes an article that arrives after the page has gone.
      // With a practice, close waits until its answers have settled, well or badly; without one it
      // follows at once. A failed load has nothing to close.
      loading.then(async ({ close }) => written?.finally(close) ?? close()).catch(() => {});
    };
  }, [articleId]);
  if (!loaded) return <CenteredSpinner />;
  if (loaded === "failed") {
    return (
      <EmptyState icon={FileIcon} title={translate("Failed to load this shared article.")}>
        {translate("It may not be shared any more.")}
      </EmptyState>
    );
  }
  const { articleVersion, id, localPseudoKnowledgeBaseId, title } = loaded;
  return (
    <QueuePage
      knowledgeBaseId={localPseudoKnowledgeBaseId}
      subQueueId={articleVersion.rootZibId}
      subQueueAllMode
      article={{ id, title }}
    />
  );
}
