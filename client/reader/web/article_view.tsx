/*
 * Loads the article of a web source, renders it to nodes and shows it with its bars, search and
 * reading progress, or shows why it failed. The state goes from loading to content or to a
 * failure, and trying again starts over from loading. React draws only the frame: once there is
 * content, an effect puts the nodes into the article element and makes the reader over them, and
 * the bars appear when that reader exists. New content disposes of the old reader and makes
 * another.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { FocusContext, type FocusId } from "#client/records/focus_id.ts";
import { translate } from "#client/runtime/translate.ts";
import { ipcOpenExternal } from "#client/runtime/window/desktop_host.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { RefreshIcon, WebsiteIcon } from "#client/ui/icons/icons.ts";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";
import { hostNameOf } from "../sources/websites.ts";
import { FindBar } from "../view/find_bar.tsx";
import { ReadingColumn } from "../view/reading_column.tsx";
import { ArticleBars } from "./article_bars.tsx";
import { ArticleError, type ArticleErrorKind, articleFailures, messageOfFailure } from "./article_errors.ts";
import { ArticleFind } from "./article_find.ts";
import { ArticleReader } from "./article_reader.ts";
import { ReadProgress } from "./read_progress.tsx";
import { renderArticle } from "./render_article.ts";
import { addressOfWebSource, loadArticle, refreshArticle } from "./web_source.ts";
import "./article.css";

/** A web page as an article, to be read without the web, marked and noted. */
export function ArticleView({ paneId, takesFocus, zibId }: SourceViewProps): ReactElement | null {
  const source = useReactive(
    () => getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId),
    [zibId],
    "ArticleView",
  );
  // The key gives another source a component of its own, with fresh state. The loading effect
  // below runs only once and relies on this. Until the source is found, nothing is shown.
  return source ? <LoadedSource key={zibId} paneId={paneId} source={source} takesFocus={takesFocus} /> : null;
}

interface LoadedSourceProps extends Pick<SourceViewProps, "paneId" | "takesFocus"> {
  source: ZibObject;
}

/**
 * Placing the content moves its nodes out of the fragment instead of copying them, so one fragment
 * fills the article once.
 */
type State = { content: DocumentFragment } | { failure: ArticleErrorKind } | "loading";

function LoadedSource({ paneId, source, takesFocus }: LoadedSourceProps): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  const article = useRef<HTMLElement>(null);
  const [state, setState] = useState<State>("loading");
  const [reader, setReader] = useState<ArticleReader>();
  const [isReadingAgain, setReadingAgain] = useState(false);
  // Follows the source, so a changed title shows without loading the article again.
  const title = useReactive(() => source.reactOnUpdates()?.getKeyAsString(), [source], "titleOfArticle");
  const focusId: FocusId = [
    { type: FocusContext.WindowManager },
    { type: FocusContext.WindowPane, key: paneId },
    { type: "reader:article", key: source._id },
  ];
  // Empty if the source has no address. The page for failures then leaves out its link.
  const address = addressOfWebSource(source) ?? "";

  // Runs a loader through to the screen. Loading and rendering share one `try`, so a failure of
  // either ends in the same state. The kind of failure also goes into the shared
  // `articleFailures`, where code outside this component can read it, and is taken out only after
  // the article has been rendered.
  const show = async (load: (source: ZibObject) => Promise<string>) => {
    setState("loading");
    try {
      setState({ content: await renderArticle(await load(source), source.owner) });
      articleFailures.delete(source._id);
    } catch (error) {
      console.error("An article could not be read", error);
      // Other errors, such as one thrown while rendering, have no kind of their own and are told
      // as “Incomplete”.
      const failure = error instanceof ArticleError ? error.kind : "Incomplete";
      articleFailures.set(source._id, failure);
      setState({ failure });
    }
  };
  // Unlike `show`, this never goes back to loading: the present article stays on screen and in
  // `article.current`, which `readAgain` is given to work with. The new text arrives through
  // `showText`, whose new state makes the effect below replace the nodes and the reader.
  const readPageAgain = async () => {
    setReadingAgain(true);
    const { readAgain } = await import("./read_again.ts");
    const showText = async (html: string) => setState({ content: await renderArticle(html, source.owner) });
    await readAgain(source, article.current!, showText).finally(() => setReadingAgain(false));
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: another source is another component
  useEffect(() => void show(loadArticle), []);

  useEffect(() => {
    // The string has to be ruled out first, as `in` throws on anything but an object.
    if (typeof state === "string" || !("content" in state)) return;
    // React has filled both refs before an effect runs, and with content in the state the article
    // element is drawn. The nodes must be in place before the reader is made, because it searches
    // them for the passages of highlights.
    article.current!.replaceChildren(state.content);
    const find = new ArticleFind(article.current!, scroller.current!);
    const opened = new ArticleReader(source, article.current!, { find });
    setReader(opened);
    return () => {
      // Takes away the bars that hold the old reader. Its `dispose` also closes the search that
      // was given to it.
      setReader(undefined);
      opened.dispose();
    };
  }, [state, source]);

  if (state === "loading") return <CenteredSpinner />;
  if ("failure" in state) {
    return (
      <ArticleFailure
        kind={state.failure}
        address={address}
        onRetry={() => void show(loadArticle)}
        onRefresh={() => void show(refreshArticle)}
      />
    );
  }
  // The article element gets no children from React, so drawing again, as when the title changes,
  // leaves the nodes placed by the effect alone.
  return (
    <div className="flex h-full flex-col">
      <div className="relative min-h-0 flex-1">
        <ReadingColumn ref={scroller} focusId={focusId} takesFocus={takesFocus}>
          <div className="mx-auto max-w-[680px] pb-[40vh]">
            <h1 className="font-[650] text-2xl text-balance">{title}</h1>
            <div className="mt-1.5 mb-6 flex items-center gap-2 text-ui zq-clr-content-tertiary">
              <WebsiteIcon size={14} />
              <button
                type="button"
                className="truncate hover:zq-clr-content-primary"
                onClick={() => void ipcOpenExternal(address)}
              >
                {hostNameOf(address)}
              </button>
              <IconButton
                icon={RefreshIcon}
                size="small"
                label={translate("Read the page again")}
                disabled={isReadingAgain}
                onClick={() => void readPageAgain()}
              />
            </div>
            <div className="relative">
              <article ref={article} className="article select-text" />
            </div>
          </div>
        </ReadingColumn>
        {reader && <ArticleBars source={source} reader={reader} />}
        {reader?.find && <FindBar find={reader.find} focusId={focusId} source={scroller.current!} />}
      </div>
      {reader && <ReadProgress source={source} scroller={scroller.current!} />}
    </div>
  );
}

interface ArticleFailureProps {
  kind: ArticleErrorKind;
  address: string;
  onRetry(): void;
  /** From the site. */
  onRefresh(): void;
}

/**
 * Trying again uses the same loader as the first time. Only “Elsewhere” also offers to read from
 * the site, as the saved article exists but has not arrived on this device.
 */
function ArticleFailure({ kind, address, onRetry, onRefresh }: ArticleFailureProps): ReactElement {
  const link = (
    <button
      type="button"
      className="break-all zq-clr-content-accent underline"
      onClick={() => void ipcOpenExternal(address)}
    >
      {address}
    </button>
  );
  // Has a page of its own, without a button to try again; `messageOfFailure` returns no text for
  // this kind.
  if (kind === "Unsupported") {
    // Falls back to the whole address, so that the title still names something if no host can be
    // told from it.
    const hostName = hostNameOf(address) || address;
    return (
      <EmptyState
        icon={WebsiteIcon}
        title={translate("We don't support fetching from {{hostName}} yet", { hostName })}
        action={link}
      >
        {translate("Possible Reasons: ")}
        <br />
        {translate("1. We've confirmed that this page does not allow access from our server.")}
        <br />
        {translate("2. The page has to run its scripts before it can be read, which is not supported yet.")}
      </EmptyState>
    );
  }
  return (
    <EmptyState
      icon={WebsiteIcon}
      title={translate("This page can't be read")}
      action={
        <div className="flex flex-col items-center gap-3">
          <Button onClick={onRetry}>{translate("Try again")}</Button>
          {kind === "Elsewhere" && (
            <Button kind="quiet" onClick={onRefresh}>
              {translate("Read the page again")}
            </Button>
          )}
          {address && link}
        </div>
      }
    >
      {messageOfFailure(kind)}
    </EmptyState>
  );
}
