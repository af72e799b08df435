import "./article.css";
import { type ReactElement, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { FocusId } from "#client/records/focus_id.ts";
import { FindBar } from "../view/find_bar.tsx";
import { ArticleBars } from "./article_bars.tsx";
import { ArticleFind } from "./article_find.ts";
import { ArticleReader } from "./article_reader.ts";

interface TextHighlightsProps {
  source: ZibObject;
  /** Stands in an element with a position of its own, at its upper left corner. */
  text: HTMLElement;
  focusId: FocusId;
  /** Which text of the source it is. Nothing for the usual one. */
  representation?: string;
  onShow(representation: string | undefined): void;
}

/** Highlights and a find bar as in an article, in another text of a source: what was said in a recording. */
export function TextHighlights(props: TextHighlightsProps): ReactElement | null {
  const { source, text, focusId, representation, onShow } = props;
  const scroller = text.closest<HTMLElement>("[role=document]")!;
  const [reader, setReader] = useState<ArticleReader>();
  const wantedId = useRef<string>(undefined);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each representation has an element of its own
  useEffect(() => {
    const opened = new ArticleReader(source, text, {
      find: new ArticleFind(text, scroller),
      representation,
      hadSigns: true,
      showElsewhere(highlight) {
        wantedId.current = highlight.zib._id;
        onShow(highlight.representation);
      },
    });
    setReader(opened);
    if (wantedId.current) void opened.scrollToHighlight(wantedId.current);
    wantedId.current = undefined;
    return () => opened.dispose();
  }, [source, text]);
  if (!reader) return null;
  return (
    <>
      <ArticleBars source={source} reader={reader} />
      {/* It stays in its place while the text scrolls. */}
      {createPortal(<FindBar find={reader.find!} focusId={focusId} source={scroller} />, scroller.parentElement!)}
    </>
  );
}
