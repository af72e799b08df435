import { RuleType } from "markdown-to-jsx/react";
import { type ComponentType, type ReactElement, type ReactNode, useEffect, useMemo, useState } from "react";
import { normalizeAiMarkdown } from "#client/ai_calls/replies/normalize_markdown.ts";
import { withoutBegunEnd } from "#client/ai_calls/replies/split_latex.ts";
import { addressOfFile, LOCAL_FILE_PLACEHOLDER } from "#client/model/files/stored_files.ts";
import { translate } from "#client/runtime/translate.ts";
import { loadTypesetter, typesetterFor } from "../formulas/typesetting.ts";
import { isAllowedImageUrl } from "./markdown_rules.ts";
import { SanitizedMarkdownView } from "./sanitized_markdown_view.tsx";

interface ReplyViewProps {
  children: string;
  /** More of it is coming: what has only begun at its end waits. */
  isGrowing?: boolean;
  /** Within a line. */
  inline?: boolean;
  /** Images that the user gave the model. */
  inputImageUrls?: readonly string[];
  /** Allows further images. */
  isImageUrlAllowed?(url: string): boolean;
  /** What the caller has written into the text as elements of its own, by their names in lower case. They have no attributes. */
  elements?: Readonly<Record<string, ComponentType<{ children?: ReactNode }>>>;
  className?: string;
}

const ownTags = { "inline-latex": [], fillinblank: ["hint"] };
const storedFile = new RegExp(`${LOCAL_FILE_PLACEHOLDER}[\\w.-]+`, "g");

/** What a model has written, as the page shows it: with its formulas, and nothing in it that could do harm. */
export function ReplyView({
  children,
  isGrowing,
  inline,
  inputImageUrls = [],
  isImageUrlAllowed,
  elements,
  className,
}: ReplyViewProps): ReactElement {
  return useMemo(() => {
    const settled = isGrowing ? withoutBegunEnd(children) : children;
    const text = normalizeAiMarkdown(settled, { inlineMath: inline }).replace(storedFile, (url) => addressOfFile(url));
    const givenUrls = [...inputImageUrls, ...(children.match(storedFile) ?? [])].map((url) => addressOfFile(url));
    return (
      <SanitizedMarkdownView
        className={className}
        isImageUrlAllowed={(url) => isAllowedImageUrl(url, givenUrls) || isImageUrlAllowed?.(url) === true}
        customTags={{ ...ownTags, ...Object.fromEntries(Object.keys(elements ?? {}).map((tag) => [tag, []])) }}
        options={{
          forceInline: inline,
          optimizeForStreaming: isGrowing,
          overrides: { ...elements, "inline-latex": InlineFormula, fillinblank: Blank },
          renderRule(next, node, _, { key }) {
            if (node.type === RuleType.codeInline) return <code key={key}>{decode(node.text)}</code>;
            if (node.type !== RuleType.codeBlock) return next();
            if (node.lang === "latex") return <Formula key={key} source={decode(node.text)} block={!inline} />;
            return (
              <pre key={key}>
                <code>{decode(node.text)}</code>
              </pre>
            );
          },
        }}
      >
        {text}
      </SanitizedMarkdownView>
    );
  }, [children, isGrowing, inline, inputImageUrls, isImageUrlAllowed, elements, className]);
}

function InlineFormula({ children }: { children?: ReactNode }): ReactElement {
  return <Formula source={decode([children].flat().join(""))} />;
}

function Formula({ source, block = false }: { source: string; block?: boolean }): ReactElement {
  const [, setLoads] = useState(0);
  const typeset = typesetterFor(source);
  useEffect(() => {
    if (!typeset) void loadTypesetter(source).then(() => setLoads((loads) => loads + 1));
  }, [typeset, source]);
  const result = typeset?.(source, block);
  if (!result || !("html" in result)) return <code>{source}</code>;
  // biome-ignore lint/security/noDangerouslySetInnerHtml: made by the typesetter, which takes nothing over as it stands
  return <span role="math" aria-label={source} dangerouslySetInnerHTML={{ __html: result.html }} />;
}

/** Where the reader is to think of a word. */
function Blank({ hint }: { hint?: string }): ReactElement {
  return (
    <span
      role="img"
      aria-label={hint || translate("Blank")}
      title={hint}
      className="inline-block w-16 border-b zq-clr-border-strong"
    />
  );
}

/** The text comes with its code and formulas encoded, so that nothing in them reads as Markdown. */
function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
