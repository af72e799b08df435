import { type ReactElement, type ReactNode, useEffect, useRef } from "react";
import { useLatestRef } from "../hooks/use_latest_ref.ts";
import { type ExplainedText, textExplanations } from "../needs.ts";

/** Text whose words people can have explained. It takes no room of its own. */
export function Explained({ text, children }: { text: ExplainedText; children: ReactNode }): ReactElement {
  const element = useRef<HTMLSpanElement>(null);
  const latest = useLatestRef(text);
  useEffect(() => textExplanations().attach(element.current!, () => latest.current), [latest]);
  return (
    <span ref={element} className="contents">
      {children}
    </span>
  );
}
