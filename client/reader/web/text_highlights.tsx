import "./article.css";
import { type ReactElement, useEffect, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ArticleBars } from "./article_bars.tsx";
import { ArticleReader } from "./article_reader.ts";

interface TextHighlightsProps {
  source: ZibObject;
  /** Stands in an element with a position of its own, at its upper left corner. */
  text: HTMLElement;
}

/** Highlights as in an article, in another text of a source: what was said in a recording. */
export function TextHighlights({ source, text }: TextHighlightsProps): ReactElement | null {
  const [reader, setReader] = useState<ArticleReader>();
  useEffect(() => {
    const opened = new ArticleReader(source, text);
    setReader(opened);
    return () => opened.dispose();
  }, [source, text]);
  return reader ? <ArticleBars source={source} reader={reader} /> : null;
}
