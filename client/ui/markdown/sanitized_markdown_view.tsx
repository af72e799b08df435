/*
 * Draws Markdown with markdown-to-jsx under rules that take the place of the caller's options of
 * the same name. It checks twice: renderRule filters the nodes of the parsed text in place before
 * they are drawn, and createSafeElement looks at type and props again when the renderer makes an
 * element. Both hand refused images to insteadOfImage. The second step also finishes links: it
 * dissolves links within links, sets how they open and may add where they lead. rulesFor builds
 * these functions anew on each render from the view's props.
 */
import { Markdown, type MarkdownToJSX, RuleType } from "markdown-to-jsx/react";
import {
  Children,
  cloneElement,
  createElement,
  type ElementType,
  Fragment,
  isValidElement,
  type ReactElement,
  type ReactNode,
} from "react";
import "./markdown.css";
import { embeddingTags, tagsDroppedWithContent } from "#client/ai_calls/replies/html_tags.ts";
import { CleanedHtml } from "./cleaned_html.tsx";
import {
  allowedAttributesOf,
  type ContentSource,
  type CustomTags,
  filterAttributes,
  isAllowedImageUrl,
  isKnownTag,
  isSafeUrl,
} from "./markdown_rules.ts";
import { type KnownAddresses, NamedPicture } from "./named_picture.tsx";

export interface SanitizedMarkdownProps {
  children: string;
  /**
   * Its renderRule and createElement are still called, but from within the rules and after their
   * checks.
   */
  options?: MarkdownToJSX.Options;
  /**
   * Left out, it means "ai", the stricter of the two.
   */
  contentSource?: ContentSource;
  /** Images that the user gave the model. It may show them again. */
  inputImageUrls?: readonly string[];
  /** Decides about the images of a model in place of the usual rule. */
  isImageUrlAllowed?(url: string): boolean;
  /** Images that a source has named come by a press, and a link tells where it leads unless somebody has named that. */
  addresses?: KnownAddresses;
  /**
   * Names have to be in lower case, since tags are lowered before they are looked up.
   */
  customTags?: CustomTags;
  className?: string;
}

type Props = Record<string, unknown>;

/**
 * Shows Markdown that is not ours: of the HTML in it only formatting stays, links lead to the web, by a click only, and a model shows no
 * images but those that came from the user.
 */
export function SanitizedMarkdownView(props: SanitizedMarkdownProps): ReactElement {
  const { children, options, contentSource, inputImageUrls, isImageUrlAllowed, addresses, customTags, ...others } =
    props;
  const className = `markdown ${props.className ?? ""}`.trim();
  const rules = rulesFor(props);
  // The rules are spread after the caller's options and so win over them.
  return (
    <Markdown {...others} className={className} options={{ ...options, ...rules, forceWrapper: true }}>
      {children}
    </Markdown>
  );
}

function rulesFor(view: SanitizedMarkdownProps): MarkdownToJSX.Options {
  const { options = {}, contentSource = "ai", inputImageUrls = [], addresses, customTags = {} } = view;
  // Asked for the tag as written and in lower case, since overrides may have either spelling.
  const isOverridden = (tag: string) => Object.hasOwn(options.overrides ?? {}, tag);
  // The scheme is checked in any case. For a model's text the caller's isImageUrlAllowed then
  // decides, even with false, and the usual rule is asked only where there is no such function.
  const isImageAllowed = (url: unknown): url is string =>
    isSafeUrl(url, true) &&
    (contentSource !== "ai" || (view.isImageUrlAllowed?.(url) ?? isAllowedImageUrl(url, inputImageUrls)));

  /** A refused image becomes its words, and where it is on the web, the person can still go and see. */
  const insteadOfImage = (url: unknown, alt: unknown, key: unknown): ReactNode => {
    // Without an alt text the address serves as the words. An address off the web leaves just the
    // words, so ![y](data:text/html,a) becomes y.
    const address = typeof url === "string" ? url : "";
    const text = typeof alt === "string" && alt !== "" ? alt : address;
    if (!/^https?:\/\//i.test(address) || !isSafeUrl(address, false)) return text;
    if (addresses?.isNamedUrl(address)) {
      return <NamedPicture key={key as string} url={address} alt={text} addresses={addresses} />;
    }
    return (
      <a key={key as string} href={address} title={address} target="_blank" rel="noopener noreferrer">
        {text}
        {addresses && <Target url={address} words={text} />}
      </a>
    );
  };

  // Works on the node before it is drawn and changes it in place, so that both next() and the
  // caller's own rule see what is left of it. A node that is refused returns early and does not
  // reach the caller's rule.
  const renderRule: MarkdownToJSX.Options["renderRule"] = (next, node, renderChildren, state) => {
    const render = () => (options.renderRule ? options.renderRule(next, node, renderChildren, state) : next());
    if (node.type === RuleType.htmlBlock || node.type === RuleType.htmlSelfClosing) {
      const tag = node.tag.toLowerCase();
      if (!isKnownTag(tag, customTags) && !isOverridden(node.tag) && !isOverridden(tag)) {
        // Here the content goes with the tag: a script between a and b leaves ab.
        if (tagsDroppedWithContent.has(tag)) return null;
        // An unknown tag with content gives way to it, and the children still pass through these
        // rules. With no content its name is written out as text, <foo> for <foo/>, except for
        // embedding tags.
        const content = node.type === RuleType.htmlBlock ? node.children : undefined;
        if (content?.length) return <Fragment key={state.key}>{renderChildren(content, state)}</Fragment>;
        return embeddingTags.has(tag) ? null : `<${node.tag}>`;
      }
      // A missing type becomes the string "undefined" and is dropped like any other that is not a
      // checkbox.
      if (tag === "input" && String(node.attrs?.type).toLowerCase() !== "checkbox") return null;
      // A tag known merely by an override keeps its spelling, under which the override may be
      // listed.
      if (isKnownTag(tag, customTags)) node.tag = tag;
      // Read before the filter, which drops an unsafe src and with it the words to show instead.
      const { src, alt } = node.attrs ?? {};
      if (tag === "img" && !isImageAllowed(src)) return insteadOfImage(src, alt, state.key);
      node.attrs = filterAttributes(tag, node.attrs, allowedAttributesOf(tag, customTags));
    } else if (node.type === RuleType.codeBlock) {
      node.attrs = filterAttributes("code", node.attrs as Props, allowedAttributesOf("code", customTags));
    } else if (node.type === RuleType.image) {
      if (!isImageAllowed(node.target)) return insteadOfImage(node.target, node.alt, state.key);
    } else if (node.type === RuleType.link && !isSafeUrl(node.target, false)) node.target = null;
    return render();
  };

  // A caller's component for links gets the same treatment as a plain a.
  const linkTypes = new Set<unknown>(["a", componentOf(options.overrides?.a)]);
  const make = (options.createElement ?? createElement) as typeof createElement;
  // The check at the moment of making covers props that the renderer has set itself, among them
  // raw HTML. The tag and attribute filter is for string types; a component keeps its props but
  // still passes the checks for src and links.
  const createSafeElement = (type: ElementType, given: Props | null, ...children: ReactNode[]): ReactNode => {
    let props: Props = given ?? {};
    if (typeof type === "string") {
      const tag = type.toLowerCase();
      if (!isKnownTag(tag, customTags)) return <Fragment key={props.key as string}>{...children}</Fragment>;
      props = elementProps(props, allowedAttributesOf(tag, customTags));
    }
    // Any element with a src counts as an image. An img without one is refused as well, since
    // isSafeUrl takes only strings.
    if ((type === "img" || props.src !== undefined) && !isImageAllowed(props.src)) {
      return insteadOfImage(props.src, props.alt, props.key as string);
    }
    if (type === "input") {
      if (props.type !== "checkbox") return null;
      props = { ...props, disabled: true, readOnly: true };
    }
    if (linkTypes.has(type)) {
      // Links cannot be nested in HTML, so a link around "out" and an inner link "in" keeps just
      // the words "out in".
      const content = withoutLinks(children, linkTypes);
      // A relative address has no scheme and fails here, so of [y](/relative) the word y remains.
      if (!isSafeUrl(props.href, false)) return <Fragment key={props.key as string}>{...content}</Fragment>;
      const opens = /^\s*https?:/i.test(props.href) ? { target: "_blank" } : {};
      // A model may have put into the address what it has read.
      const title = contentSource === "ai" ? props.href : props.title;
      // The words are gathered before the target is added, so they are the link's own.
      const isForeign = addresses && !addresses.isNamedUrl(props.href);
      if (isForeign) content.push(<Target key="target" url={props.href} words={wordsIn(content)} />);
      // These come after the props, so a title, rel or target from the text cannot replace them,
      // apart from the title of an authored text.
      return make(type, { ...props, title, rel: "noopener noreferrer", ...opens }, ...content);
    }
    const { dangerouslySetInnerHTML: raw, ...rest } = props as { dangerouslySetInnerHTML?: { __html: string } };
    if (!raw) return make(type, props, ...children);
    // A model's raw HTML is shown as source: <pre><b>a</b></pre> displays the b tags as text.
    if (contentSource === "ai") return <pre key={props.key as string}>{raw.__html}</pre>;
    return <CleanedHtml key={props.key as string} as={type} props={rest} html={raw.__html} />;
  };

  return {
    renderRule,
    createElement: createSafeElement as MarkdownToJSX.Options["createElement"],
    // Null takes the address away. Addresses of images are judged by the wider rule, which also
    // admits blob and image data.
    sanitizer: (value, tag, attribute) => (isSafeUrl(value, tag === "img" || attribute === "src") ? value : null),
    // Headings of a text must not take the ids of the page's own elements.
    slugify: () => "",
    disableFrontmatter: true,
    // What it neutralises would show as text.
    tagfilter: false,
    evalUnserializableExpressions: false,
  };
}

/** Also what the renderer itself sets. */
function elementProps(props: Props, allowed: readonly string[]): Props {
  // Needed by React or set by the renderer. Handlers pass only as functions, which an attribute
  // string such as onclick="y" is not.
  const own = ["key", "className", "style", "dangerouslySetInnerHTML"];
  const isKept = ([name, value]: [string, unknown]) =>
    allowed.includes(name) || own.includes(name) || (/^on[A-Z]/.test(name) && typeof value === "function");
  return Object.fromEntries(Object.entries(props).filter(isKept));
}

/**
 * An override may be an object with a component, the component itself, or absent, which means the
 * plain tag.
 */
function componentOf(override: unknown): unknown {
  const { component } = (override ?? {}) as { component?: unknown };
  return component ?? override ?? "a";
}

/**
 * Goes down through the children and puts a fragment in place of each link that has content. Other
 * elements are cloned around their cleaned content; text and childless elements return as they
 * are.
 */
function withoutLinks(children: readonly ReactNode[], linkTypes: ReadonlySet<unknown>): ReactNode[] {
  return Children.toArray(children as ReactNode[]).map((child) => {
    if (!isValidElement<{ children?: ReactNode }>(child) || !child.props.children) return child;
    const content = withoutLinks([child.props.children], linkTypes);
    if (linkTypes.has(child.type)) return <Fragment key={child.key}>{content}</Fragment>;
    return cloneElement(child, {}, ...content);
  });
}

/** Where a link leads, unless its words say so. */
function Target({ url, words }: { url: string; words: string }): ReactElement | null {
  // Words equal to the address, with or without its scheme, already tell: "a.example/x" needs no
  // addition.
  if ([url, url.replace(/^[a-z]+:(\/\/)?/i, "")].includes(words.trim())) return null;
  return <span className="text-sm zq-clr-content-secondary"> ({url})</span>;
}

/**
 * Sees the children handed to an element, not what a component draws by itself.
 */
const wordsIn = (content: ReactNode): string =>
  Children.toArray(content)
    .map((child) => (isValidElement<{ children?: ReactNode }>(child) ? wordsIn(child.props.children) : child))
    .join("");
