import {
  type MouseEvent,
  type ReactElement,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { translate } from "#client/runtime/translate.ts";
import { decodeUri } from "#libs/shared/decode_uri.ts";
import { highlightCode } from "../code/code_highlighting.ts";
import { codeLanguageOf } from "../code/code_languages.ts";
import { speakFormula } from "../formulas/spoken_formula.ts";
import { loadTypesetter, typesetterFor } from "../formulas/typesetting.ts";
import { toast } from "../popups/toast.ts";

export function InlineFormula({ children }: { children?: ReactNode }): ReactElement {
  return <Formula source={decodeUri([children].flat().join(""))} />;
}

/** A press copies it, in a form that can be pasted into notes. */
export function Formula({ source, block = false }: { source: string; block?: boolean }): ReactElement {
  const [, setLoads] = useState(0);
  const typeset = typesetterFor(source);
  useEffect(() => {
    if (!typeset) void loadTypesetter(source).then(() => setLoads((loads) => loads + 1));
  }, [typeset, source]);
  const result = typeset?.(source, block);
  if (!result || !("html" in result)) return <code>{source}</code>;
  const signs = block ? "$$" : "$";
  const copy = async (event: MouseEvent) => {
    // Who marks a text with a formula in it wants the text.
    if (getSelection()?.toString()) return;
    event.stopPropagation();
    await navigator.clipboard.writeText(signs + source.trim() + signs);
    toast.info(translate("Copied!"));
  };
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: with the keyboard it is selected and copied like the text around it
    <span
      role="math"
      aria-label={speakFormula(source)}
      title={translate("Click to copy")}
      className="cursor-pointer"
      onClick={(event) => void copy(event)}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: made by the typesetter, which takes nothing over as it stands
      dangerouslySetInnerHTML={{ __html: result.html }}
    />
  );
}

export function CodeBlock({ code, language = "" }: { code: string; language?: string }): ReactElement {
  const element = useRef<HTMLElement>(null);
  // Models often leave out the name of the language that they are asked about most.
  const known = language ? codeLanguageOf(language) : "python";
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has to be coloured anew
  useLayoutEffect(() => (known ? highlightCode(element.current!, known) : undefined), [known, code]);
  return (
    <pre>
      <code ref={element}>{code}</code>
    </pre>
  );
}

/** Where the reader is to think of a word. */
export function Blank({ hint }: { hint?: string }): ReactElement {
  return (
    <span
      role="img"
      aria-label={hint || translate("Blank")}
      title={hint}
      className="inline-block w-16 border-b zq-clr-border-strong"
    />
  );
}
