import type { HLJSApi, LanguageFn } from "highlight.js";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";

type Grammar = () => Promise<{ default: LanguageFn }>;

/** By the names of `CODE_LANGUAGES`. Each is a file of its own, and loads with the first card that needs it. */
const codeGrammars: Readonly<Record<string, Grammar>> = {
  bash: () => import("highlight.js/lib/languages/bash"),
  c: () => import("highlight.js/lib/languages/c"),
  cpp: () => import("highlight.js/lib/languages/cpp"),
  csharp: () => import("highlight.js/lib/languages/csharp"),
  css: () => import("highlight.js/lib/languages/css"),
  dart: () => import("highlight.js/lib/languages/dart"),
  go: () => import("highlight.js/lib/languages/go"),
  haskell: () => import("highlight.js/lib/languages/haskell"),
  html: () => import("highlight.js/lib/languages/xml"),
  java: () => import("highlight.js/lib/languages/java"),
  javascript: () => import("highlight.js/lib/languages/javascript"),
  json: () => import("highlight.js/lib/languages/json"),
  julia: () => import("highlight.js/lib/languages/julia"),
  kotlin: () => import("highlight.js/lib/languages/kotlin"),
  latex: () => import("highlight.js/lib/languages/latex"),
  lua: () => import("highlight.js/lib/languages/lua"),
  markdown: () => import("highlight.js/lib/languages/markdown"),
  matlab: () => import("highlight.js/lib/languages/matlab"),
  php: () => import("highlight.js/lib/languages/php"),
  python: () => import("highlight.js/lib/languages/python"),
  r: () => import("highlight.js/lib/languages/r"),
  ruby: () => import("highlight.js/lib/languages/ruby"),
  rust: () => import("highlight.js/lib/languages/rust"),
  scala: () => import("highlight.js/lib/languages/scala"),
  sql: () => import("highlight.js/lib/languages/sql"),
  swift: () => import("highlight.js/lib/languages/swift"),
  typescript: () => import("highlight.js/lib/languages/typescript"),
  xml: () => import("highlight.js/lib/languages/xml"),
  yaml: () => import("highlight.js/lib/languages/yaml"),
};

/** Languages that stand within others: a script in a page, elements in a script. */
const partLanguages: Readonly<Record<string, readonly string[]>> = {
  html: ["css", "javascript"],
  javascript: ["xml"],
  markdown: ["xml"],
  typescript: ["xml"],
};

let highlighter: HLJSApi | undefined;
const loading = new PromiseMap<string, void>();

/** Nothing until `ensureCodeGrammars` has resolved for the language. */
export function highlighterFor(language: string): HLJSApi | undefined {
  return highlighter?.getLanguage(language) && highlighter;
}

/** Languages that are not known stay without one. */
export async function ensureCodeGrammars(language: string): Promise<void> {
  await Promise.all([language, ...(partLanguages[language] ?? [])].map(loadGrammar));
}

function loadGrammar(language: string): Promise<void> {
  const load = codeGrammars[language];
  if (!load) return Promise.resolve();
  return loading.getOrAsk(language, async () => {
    const [core, grammar] = await Promise.all([import("highlight.js/lib/core"), load()]);
    highlighter = core.default;
    highlighter.registerLanguage(language, grammar.default);
    // The first use of a grammar takes the longest, and a card must not wait for it.
    highlighter.highlight("", { language });
  });
}
