/*
 * Loads a shared article by its id and shows it read-only, with ways to save, practise, report or
 * unlist it. `ArticlePage` owns the loading and the closing, and hands the loaded article to
 * `Article`, which mounts the outline into an empty element and prepares a study beside it.
 * Whether the reader is signed in decides most of the rest: with an account there are previews,
 * saving and reporting, without one a few cards to try. Saving reuses the prepared study where
 * there is one, so a plan made while reading goes along into the notes.
 */
import { type ComponentType, type ReactElement, useEffect, useRef, useState } from "react";
import { canGenerateCards } from "#client/cards/card_set/card_types.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { mountOutline } from "#client/editor/outline/mount_outline.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { pages } from "#client/model/decks/needs.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { hasRight, isSignedOut } from "#client/settings/account/accounts.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { LoadingPlace, lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { keptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useCommunityV2PageData } from "#client/ui/hooks/use_server_data.ts";
import { FileIcon, LayersIcon } from "#client/ui/icons/icons.ts";
import { showAfterWait } from "#client/ui/popups/after_wait.ts";
import { askForWord, confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { classSharing, guestPractice } from "../needs.ts";
import {
  fetchPublicArticlesOf,
  PublishingLevel,
  reportArticle,
  type Article as Shared,
  titleOf,
  unlistArticle,
} from "../requests/article_requests.ts";
import { type LoadedArticle, loadArticle } from "./open_article.ts";

/**
 * Imported on demand by both the preparation and the saving, so a guest who only reads never
 * fetches it.
 */
const loadStudy = () => import("./article_study.ts");
/** The lines below are being read by the time at which it is known what there is to learn. */
const roomForPreviews = <div className="mb-6 h-14 rounded-md zq-clr-background-secondary" />;
/**
 * The fallback is the same element that `Article` shows while the study is still undefined, so the
 * text below keeps its place when waiting for the study turns into waiting for this component.
 */
const StudyPreviews = lazyComponent(async () => (await import("./study_previews.tsx")).StudyPreviews, roomForPreviews);

interface ArticlePageProps {
  articleId: string;
  /** From which it was opened, and where it is to be saved. */
  courseId?: string;
  /** Where words are looked for in the text. */
  FindBarPlace: ComponentType<{ outline: HierarchyEditorTreeController }>;
}

/** What a link to a shared document opens. */
export function ArticlePage({ articleId, ...place }: ArticlePageProps): ReactElement {
  // Undefined while loading, then either the article or an object with `failure`, by which the two
  // are told apart below.
  const [loaded, setLoaded] = useState<LoadedArticle | { failure: string }>();
  const pageData = useCommunityV2PageData("article");
  useEffect(() => {
    // Turned off by the cleanup, so an answer that comes after the reader has moved on to another
    // article cannot replace the newer one.
    let isWanted = true;
    const loading = loadArticle({ articleId, pageData });
    loading.then(
      (article) => isWanted && setLoaded(article),
      (error) => {
        console.warn("A shared article could not be loaded", error);
        if (isWanted) setLoaded({ failure: translate("Failed to load this shared article.") });
      },
    );
    // Closing goes through the promise rather than through the state: an article that arrives only
    // after the page was left is closed too, though it was never shown.
    return () => {
      isWanted = false;
      // The page has said that it could not be loaded.
      loading.then(({ close }) => close()).catch(() => {});
    };
  }, [articleId, pageData]);
  if (!loaded) return <CenteredSpinner />;
  if ("failure" in loaded)
    return (
      <EmptyState icon={FileIcon} title={loaded.failure}>
        {translate("It may not be shared any more.")}
      </EmptyState>
    );
  // The key mounts a new `Article` for another id. Without it, state that is read from the article
  // only once, such as `isPublic`, would be carried over from the one before.
  return <Article key={loaded.id} article={loaded} {...place} />;
}

interface ArticleProps extends Omit<ArticlePageProps, "articleId"> {
  article: LoadedArticle;
}

function Article({ article, courseId, FindBarPlace }: ArticleProps): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  const lines = useRef<HTMLDivElement>(null);
  const [outline, setOutline] = useState<HierarchyEditorTreeController>();
  const { canLearn, canSave, canUnlist } = useReactive(
    () => ({
      canLearn: enableAIFeatures(AiFeature.LearnPDF),
      canSave: !isSignedOut(),
      canUnlist: hasRight("ADMIN_CONTENT_SHARING"),
    }),
    [],
    "readerOfArticle",
  );
  // Starts from the loaded level and is changed here after unlisting, as the loaded article itself
  // is not fetched again.
  const [isPublic, setPublic] = useState(article.article.publishingLevel === PublishingLevel.PUBLIC);
  // Has three outcomes: undefined while it is being prepared, which keeps room for the previews;
  // null for guests or after a failure, which shows none; otherwise the study.
  const study = useAsync(async () => {
    if (!canSave) return null;
    // Noted before the preparation, so a visit counts even if that fails.
    classSharing().noteStudy({ type: "article", id: article.id }, { viewed: true, saved: false, interacted: false });
    try {
      return await (await loadStudy()).prepareArticleStudy(article);
    } catch (error) {
      // It can be read all the same.
      console.warn("A shared article could not be prepared for learning", error);
      return null;
    }
  }, [article, canSave]);
  // Runs after the first rendering, when both refs are set. `canSave` is a dependency because the
  // outline receives its options once, at mounting: signing in or out has to mount it anew.
  useEffect(() => {
    // Uses `mounted`, which is declared further down, so it may run only once `mountOutline` has
    // returned. A line that is a document is folded or unfolded in place, any other is taken by
    // `takeLine`, and an id that is not found does nothing.
    const take = async (zibId: string) => {
      const line = getZibCollection(article.localPseudoKnowledgeBaseId).findOne(zibId, { reactive: false });
      const { moves, tree } = mounted.controller;
      // A copy of it alone would be an empty document.
      if (line?.isTaggedAsDocument()) await moves.toggleCollapse(tree.nodesOf(zibId));
      else if (line) await (await import("./taken_lines.ts")).takeLine(line);
    };
    // Guests get no `openZib` at all. For the others a click with Shift held is left alone.
    const mounted = mountOutline(lines.current!, {
      notes: getZibNotes(article.localPseudoKnowledgeBaseId),
      rootId: article.articleVersion.rootZibId,
      scroller: scroller.current!,
      focusId: [{ type: FocusContext.PublishedKnowledgeBase, key: article.articleVersion._id }],
      documentId: null,
      readOnly: true,
      opensTodos: canSave,
      openZib: canSave ? (zibId, { shiftKey }) => !shiftKey && void take(zibId) : undefined,
    });
    // Rendering again with the controller is what brings in the find bar, which cannot exist
    // before the outline does.
    setOutline(mounted.controller);
    return () => mounted.dispose();
  }, [article, canSave]);
  const hasCards = useAsync(async () => {
    const graph = await getTinyGraphAsync(article.localPseudoKnowledgeBaseId);
    return graph.countCardsInDeckIncludePausedCards(article.rootZib[X_NUMBER_ID] ?? 0) > 0;
  }, [article]);
  const item = { type: "article", id: article.id };
  // The course the article was opened from comes first; without one, `classSharing` is asked for
  // it. Errors are not caught here: the save button turns them into a toast, while `StudyPreviews`
  // receives the rejected promise.
  const saveToNotes = async ({ interacted } = { interacted: false }) => {
    const course = courseId
      ? await getZibCollection(currentKnowledgeBaseId()).findOneAsync(courseId)
      : await classSharing().courseOf(item);
    // The study may be missing because it is still being prepared or has failed. It is then
    // prepared here, and this time a failure reaches the caller instead of only the console.
    const { prepareArticleStudy, saveStudy } = await loadStudy();
    const saved = await saveStudy(study ?? (await prepareArticleStudy(article)), course);
    // Comes after the saving, so a failed one is not noted as saved.
    classSharing().noteStudy(item, { viewed: true, saved: true, interacted });
    return saved;
  };
  const save = useAsyncAction(async () => {
    // Taken before the first wait, so it stands for the page on which the button was pressed, even
    // if the reader goes elsewhere meanwhile.
    const visit = pages().visit();
    try {
      await showAfterWait(visit, await saveToNotes());
    } catch (error) {
      toast.error(messageOf(error));
    }
  });
  const report = async () => {
    const reason = await askForWord(translate("What is wrong with it?"), {
      title: translate("Report"),
      acceptButtonLabel: translate("Report"),
      draft: keptDraft("draft", `report.${article.id}`),
    });
    // A dismissed question and an answer of nothing but spaces both end here, and nothing is sent.
    if (!reason?.trim()) return;
    try {
      await reportArticle(article.id, reason.trim());
      toast.success(translate("Thank you. Somebody will look at it."));
    } catch (error) {
      toast.error(messageOf(error));
    }
  };
  // React leaves the element with the `lines` ref empty, since the mounted outline fills it;
  // children rendered there would get in its way. `scroller` has to surround it, as the outline is
  // told to scroll with that element.
  return (
    <div ref={scroller} className="h-full overflow-y-auto px-6 pt-11 pb-20 [container-type:size]">
      {outline && <FindBarPlace outline={outline} />}
      <div className="mx-auto max-w-[720px]">
        <header className="mb-5 flex flex-wrap items-start justify-end gap-3">
          <h1 className="min-w-0 flex-[1_1_200px] font-[650] text-2xl">{article.title}</h1>
          {canUnlist && isPublic && (
            <Button
              kind="quiet"
              onClick={() => void unlist(article.article).then((isUnlisted) => setPublic(!isUnlisted))}
            >
              {translate("Unlist")}
            </Button>
          )}
          {canSave && (
            <>
              {hasCards && (
                <Button
                  startEnhancer={LayersIcon}
                  onClick={() => pages().open("Article.practise", { articleId: article.id })}
                >
                  {translate("Practice its cards")}
                </Button>
              )}
              <Button kind="quiet" onClick={() => void report()}>
                {translate("Report")}
              </Button>
              <Button kind="primary" isLoading={save.isLoading} onClick={() => void save.run()}>
                {study?.isSaved ? translate("Open in my notes") : translate("Save to my notes")}
              </Button>
            </>
          )}
        </header>
        {canLearn && study === undefined && roomForPreviews}
        {canLearn && study && <StudyPreviews study={study} onBegin={() => saveToNotes({ interacted: true })} />}
        <div ref={lines} className="outline" />
        {!canSave && <GuestCards article={article} />}
        <MoreOfAuthor article={article.article} />
      </div>
    </div>
  );
}

/** Answers whether it is. */
async function unlist(article: Shared): Promise<boolean> {
  const question = translate("Take this document out of what everybody can find?");
  // Declining answers false, which leaves `isPublic` true and the button in place.
  if (!(await confirmUser(question, { buttonKind: "danger", acceptButtonLabel: translate("Unlist") }))) return false;
  try {
    await unlistArticle(article);
    toast.success(translate("Only who has its link can read it now."));
    return true;
  } catch (error) {
    // Counts as not unlisted, so the button stays for another try.
    toast.error(messageOf(error));
    return false;
  }
}

const MOST_OF_AUTHOR = 5;

/** What else its author lets everybody find. */
function MoreOfAuthor({ article: { _id: shownId, owner } }: { article: Shared }): ReactElement | null {
  const others = useAsync(async () => {
    try {
      // An article without an owner asks for nothing. The shown one is filtered out before the
      // cut: of six articles including this one, five are still listed, where cutting first could
      // leave four.
      const all = owner ? await fetchPublicArticlesOf(owner, { onlyParents: true }) : [];
      return all.filter(({ _id }) => _id !== shownId).slice(0, MOST_OF_AUTHOR);
    } catch (error) {
      // `void` makes the result undefined, the same as while loading, so the section just stays
      // away and reading goes on.
      return void console.warn("The articles of an author could not be loaded", error);
    }
  }, [owner, shownId]);
  if (!others?.length) return null;
  return (
    <section className="mt-8 border-t pt-6">
      <h2 className="mb-2 font-semibold text-lg">{translate("More by the same author")}</h2>
      <ul className="-mx-2">
        {others.map((each) => (
          <li key={each._id}>
            <button
              type="button"
              className="h-9 w-full truncate rounded-sm px-2 text-start hover:zq-clr-background-secondary"
              onClick={() => pages().open("Article.show", { articleId: each._id })}
            >
              {titleOf(each) || translate("Untitled document")}
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Limits the notes, not the cards: a note that yields two cards counts once.
 */
const MOST_CARDS_OF_GUESTS = 5;

/** For readers without an account. */
function GuestCards({ article: { rootZib } }: { article: LoadedArticle }): ReactElement | null {
  const { QueuePreview } = guestPractice();
  const cards = useAsync(async () => {
    // The root comes first, as it may have a card of its own. All descendants are loaded before
    // the cut, because the first five that make cards may lie anywhere.
    const notes = [rootZib, ...(await rootZib.allDescendantsAsync())];
    return notes.filter(canGenerateCards).slice(0, MOST_CARDS_OF_GUESTS);
  }, [rootZib]);
  // Stands after the hook, which has to run on every rendering, even where no `QueuePreview` is
  // provided.
  if (!QueuePreview || !cards?.length) return null;
  return (
    <section className="mt-8 border-t pt-6">
      <h2 className="mb-4 font-semibold text-lg">{translate("Try the flashcards")}</h2>
      <LoadingPlace fallback={<CenteredSpinner />}>
        <QueuePreview zibs={cards} />
      </LoadingPlace>
    </section>
  );
}
