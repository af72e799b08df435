import "./article.css";
import { type ReactElement, useEffect, useRef, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ArticleBars } from "./article_bars.tsx";
import { ArticleReader } from "./article_reader.ts";

interface TextHighlightsProps {
  source: ZibObject;
  /** Stands in an element with a position of its own, at its upper left corner. */
  text: HTMLElement;
  /** Which text of the source it is. Nothing for the usual one. */
  representation?: string;
  onShow(representation: string | undefined): void;
}

/** Highlights as in an article, in another text of a source: what was said in a recording. */
export function TextHighlights({ source, text, representation, onShow }: TextHighlightsProps): ReactElement | null {
  const [reader, setReader] = useState<ArticleReader>();
  const wantedId = useRef<string>(undefined);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each representation has an element of its own
  useEffect(() => {
    const opened = new ArticleReader(source, text, {
      representation,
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
  return reader ? <ArticleBars source={source} reader={reader} /> : null;
}
