import { RuleType } from "markdown-to-jsx/react";
import { type ComponentType, type ReactElement, type ReactNode, useMemo } from "react";
import {
  BEFORE_FORMULA,
  mergeGluedInlineLatex,
  protectLineStartInlineLatex,
} from "#client/ai_calls/replies/inline_latex.ts";
import { normalizeAiMarkdown, tagsOfActions } from "#client/ai_calls/replies/normalize_markdown.ts";
import { withoutBegunEnd } from "#client/ai_calls/replies/split_latex.ts";
import { stepsAsLists } from "#client/ai_calls/replies/step_tags.ts";
import { addressOfFile, LOCAL_FILE_PLACEHOLDER } from "#client/model/files/stored_files.ts";
import { translate } from "#client/runtime/translate.ts";
import { decodeUri } from "#libs/shared/decode_uri.ts";
import { Explained } from "../display/explained.tsx";
import type { ExplainedText } from "../needs.ts";
import { isAllowedImageUrl } from "./markdown_rules.ts";
import type { KnownAddresses } from "./named_picture.tsx";
import { Blank, CodeBlock, Formula, InlineFormula } from "./reply_parts.tsx";
import { SanitizedMarkdownView } from "./sanitized_markdown_view.tsx";

interface ReplyViewProps {
  children: string;
  /** More of it is coming: what has only begun at its end waits. */
  isGrowing?: boolean;
  /** Within a line. */
  inline?: boolean;
  /** No Markdown: the words of a person, of which only formulas are drawn. */
  isPlain?: boolean;
  /** Images that the user gave the model. */
  inputImageUrls?: readonly string[];
  /** Of a conversation with a model that reads what strangers have written. */
  addresses?: KnownAddresses;
  /** What the caller has written into the text as elements of its own, by their names in lower case. Only a quantity has an attribute, its id. */
  elements?: Readonly<Record<string, ComponentType<{ children?: ReactNode; id?: string }>>>;
  /** Where it stands, for texts whose words people can have explained. */
  explained?: ExplainedText;
  className?: string;
}

const ownTags = { "inline-latex": [], fillinblank: ["hint"] };
/** What a model asks for in this way is shown by views that have it. Elsewhere it would be code amid the answer. */
const Nothing = () => null;
const withoutView = Object.fromEntries(tagsOfActions.map((tag) => [tag, Nothing]));
const attributesOf = (tag: string) => (tag === "quantity" ? ["id"] : []);
const storedFile = new RegExp(`${LOCAL_FILE_PLACEHOLDER}[\\w.-]+`, "g");

/** The same rule holds for all pictures. */
const tutorImagesAsImages = (text: string) =>
  text.replace(/<tutor-image\s(?:[^<>]*\s)?url="([^"]*)"[^<>]*>/gi, (_, url) => {
    const address = decodeUri(url).replace(/["<>\s]/g, encodeURIComponent);
    return `<img src="${address}" alt="${translate("Image")}"/>`;
  });

/** What a model has written, as the page shows it: with its formulas, and nothing in it that could do harm. */
export function ReplyView({
  children,
  isGrowing,
  inline,
  isPlain,
  inputImageUrls = [],
  addresses,
  elements,
  explained,
  className,
}: ReplyViewProps): ReactElement {
  const view = useMemo(() => {
    const settled = isGrowing ? withoutBegunEnd(children) : children;
    const whole = isPlain ? settled : mergeGluedInlineLatex(settled);
    const normalized = stepsAsLists(normalizeAiMarkdown(whole, { inlineMath: inline, plainText: isPlain }));
    const lines = inline ? normalized : protectLineStartInlineLatex(normalized);
    const text = tutorImagesAsImages(lines).replace(storedFile, (url) => addressOfFile(url));
    const givenUrls = [...inputImageUrls, ...(children.match(storedFile) ?? [])].map((url) => addressOfFile(url));
    const isAllowed = (url: string) => isAllowedImageUrl(url, givenUrls) || addresses?.isKnownUrl(url) === true;
    return (
      <SanitizedMarkdownView
        className={className}
        isImageUrlAllowed={isAllowed}
        addresses={addresses}
        customTags={{
          ...ownTags,
          ...Object.fromEntries(Object.keys(elements ?? {}).map((tag) => [tag, attributesOf(tag)])),
        }}
        options={{
          forceInline: inline,
          optimizeForStreaming: isGrowing,
          overrides: {
            ...withoutView,
            ...elements,
            "inline-latex": InlineFormula,
            fillinblank: Blank,
          },
          renderRule(next, node, _, { key }) {
            // Nobody shall copy it.
            if (node.type === RuleType.text) return node.text.replaceAll(BEFORE_FORMULA, "");
            // Code and formulas come encoded, so that nothing in them reads as Markdown.
            if (node.type === RuleType.codeInline) return <code key={key}>{decodeUri(node.text)}</code>;
            if (node.type !== RuleType.codeBlock) return next();
            if (node.lang === "latex") return <Formula key={key} source={decodeUri(node.text)} block={!inline} />;
            return <CodeBlock key={key} code={decodeUri(node.text)} language={node.lang} />;
          },
        }}
      >
        {text}
      </SanitizedMarkdownView>
    );
  }, [children, isGrowing, inline, isPlain, inputImageUrls, addresses, elements, className]);
  return explained ? <Explained text={explained}>{view}</Explained> : view;
}
