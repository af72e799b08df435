import { diffWordsWithSpace } from "diff";
import { type ReactElement, useMemo } from "react";

const looks = {
  ins: "zq-clr-background-success zq-clr-content-success no-underline",
  del: "zq-clr-background-danger zq-clr-content-danger",
  span: "",
};

/** What a text says differently from another: new words are green, those that went are red and struck through. */
export function OutputDiffView({ baseline, text }: { baseline: string; text: string }): ReactElement {
  const pieces = useMemo(() => diffWordsWithSpace(baseline, text), [baseline, text]);
  return (
    <div className="whitespace-pre-wrap break-words font-mono text-xs [overflow-wrap:anywhere]">
      {pieces.map(({ added, removed, value }, i) => {
        const Piece = added ? "ins" : removed ? "del" : "span";
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same words may come more than once
          <Piece key={i} className={looks[Piece]}>
            {value}
          </Piece>
        );
      })}
    </div>
  );
}
