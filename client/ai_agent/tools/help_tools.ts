/*
 * Finds and reads help articles through the backend, and offers cards for an article or a message
 * to support. Requests pass through callHelpCentreRoute, which adds the switches and gives errors
 * one form; above it, two functions check the replies and bring articles into a fixed shape. The
 * tools build on these and never see a raw reply. Reading and showing turn a failed fetch into a
 * short error for the model, while list_help lets its error go on to the caller.
 */
import { z } from "zod";
import { translate } from "#client/runtime/translate.ts";
import { enableOct2026PDFAITutorRightSidebar } from "#client/settings/experiments/feature_switches.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { type AIAgentToolHandler, type AIAgentToolOutcome, makeToolErrorResult } from "./tool_handler.ts";

const LONGEST_REPLY = 400;

interface HelpArticle {
  article_id: string;
  title: string;
  url: string;
  summary: string;
  content: string;
  is_ui_overview: boolean;
}

/** Articles of the help centre, which the backend keeps, and the way to people. */
export const helpTools: Readonly<Record<string, AIAgentToolHandler>> = {
  list_help: {
    args: z.object({ queries: z.array(z.string()).optional() }),
    async execute({ queries = [] }) {
      const { total_articles, articles } = await listHelpArticles(queries);
      return { result: { ok: true, total_articles, articles } };
    },
  },

  read_help: {
    args: z.object({
      ids: z.array(z.string()).optional(),
      id: z.string().optional(),
      article_id: z.string().optional(),
      article_slug: z.string().optional(),
      article_url: z.string().optional(),
      article_title: z.string().optional(),
    }),
    hasOtherIds: true,
    async execute({ ids = [], ...named }) {
      // A list of ids wins over all other ways to name an article. Otherwise idOf finds a single
      // one, and filter leaves an empty list if it finds none.
      const asked = ids.length > 0 ? ids : [await idOf(named)].filter(Boolean);
      const articles = await fetchHelpArticles(asked).catch(() => undefined);
      // No id at all gets the same answer as a failed request. A reply without articles is no
      // failure: all ids are then told as missing.
      if (!articles || asked.length === 0) return makeToolErrorResult("Failed to read help article.");
      const missing = asked.filter((id: string) => !articles.some(({ article_id }) => article_id === id));
      // The first article is also spread over the result itself. If "1" and "2" are asked for and
      // only "2" comes back, missing_article_ids is ["1"] and the result has the title and content
      // of "2". The default {} covers an empty reply.
      const [{ article_id: articleId, ...first } = {}] = articles as Partial<HelpArticle>[];
      return {
        result: {
          ...{ ok: true, total_articles: articles.length, articles },
          ...(missing.length > 0 && { missing_article_ids: missing }),
          // Mostly one is asked for.
          ...(articleId && { articleId, ...first }),
        },
      };
    },
    // An error result has no articles, hence the default.
    sourceTexts: ({ articles = [] }) => articles.flatMap(({ url, content }: HelpArticle) => [url, content]),
    hasOwnTexts: true,
  },

  show_help: {
    args: z.object({ id: z.string() }),
    hasOtherIds: true,
    async execute({ id }) {
      // A failed request counts as no article. An article without a web address is refused as
      // well, since the card is a link and would lead nowhere.
      const [article] = await fetchHelpArticles([id]).catch(() => []);
      return article && /^https?:\/\//i.test(article.url)
        ? makeHelpArticleWidgetResult(article)
        : makeToolErrorResult("Failed to read help article.");
    },
    getResultSummary: ({ title }) =>
      translate("Displayed help article link: {{articleTitle}}", { articleTitle: String(title).trim() }),
  },

  show_support: {
    args: z.object({ reason: z.string().default("") }),
    execute: async ({ reason }) => supportCard(reason),
  },

  report_ai_feedback: {
    args: z.object({ description: z.string().default("") }),
    execute: async ({ description }) => supportCard(description),
  },
};

/**
 * Shared by both support tools, which differ only in the name of their argument. The text is
 * handed to the card, and the message keeps the model from saying that it was sent.
 */
const supportCard = (reason: string): AIAgentToolOutcome => ({
  result: { ok: true, message: "The user sees a button that opens a message to support. Nothing has been sent yet." },
  proposal: { kind: "support", reason: reason.trim() },
});

/**
 * Leaves is_ui_overview out of what the model gets. The card's texts are trimmed, and a blank
 * summary becomes undefined.
 */
function makeHelpArticleWidgetResult({ is_ui_overview: _, ...article }: HelpArticle): AIAgentToolOutcome {
  const { title, url, summary } = article;
  return {
    result: { ok: true, ...article, article_widget_shown: true, article_opened: false },
    proposal: { kind: "help_article", title: title.trim(), url: url.trim(), summary: summary.trim() || undefined },
  };
}

/** Of an article that is named in another way than by its id. */
async function idOf({ id, article_id, article_slug, article_url, article_title }: Record<string, string | undefined>) {
  if (id || article_id) return id ?? article_id;
  const named = article_slug ?? article_url ?? article_title;
  if (!named) return undefined;
  // A slug, address or title is used as a search query, in that order of preference.
  const { articles } = await listHelpArticles([named]);
  // An exact title wins over the order of the search. Without a title, or if none is equal, the
  // first hit is taken, and no hits give undefined.
  return (articles.find(({ title }) => title === article_title) ?? articles[0])?.article_id;
}

async function fetchHelpArticles(ids: readonly string[]): Promise<HelpArticle[]> {
  const reply = await callHelpCentreRoute("get_help_articles", { ids });
  // Anything but a literal true counts as failure, and so does a reply without a list, unlike in
  // listHelpArticles, where that means no articles.
  if (reply.ok !== true || !Array.isArray(reply.articles)) throw new Error("Failed to read help article.");
  // Entries without an id or title are dropped, and other texts that are missing become "", so
  // that callers can trim and test them without a check.
  return reply.articles.filter(isNamed).map((article) => ({
    article_id: article.article_id,
    title: article.title,
    url: textOf(article.url),
    summary: textOf(article.summary),
    content: textOf(article.content),
    is_ui_overview: article.is_ui_overview === true,
  }));
}

async function listHelpArticles(queries: readonly string[]) {
  const reply = await callHelpCentreRoute("list_help_articles", queries.length > 0 ? { queries } : {});
  // The backend's own reason is preferred, if it gives one as text.
  if (reply.ok !== true) throw new Error(textOf(reply.error) || "Failed to list help articles.");
  const articles = Array.isArray(reply.articles) ? reply.articles.filter(isNamed) : [];
  // The total is the backend's count, not the length of this list, which may be shorter as unnamed
  // entries are left out.
  return {
    total_articles: typeof reply.total_articles === "number" ? reply.total_articles : 0,
    articles: articles.map(({ article_id, title, description }) => ({
      article_id: article_id.trim(),
      title: title.trim(),
      description: textOf(description).trim() || undefined,
    })),
  };
}

async function callHelpCentreRoute(route: string, body: object): Promise<Record<string, unknown>> {
  // The switch is asked at each call and its flags come after the body, so they would win over
  // equal keys in it.
  const data = {
    ...body,
    ...(enableOct2026PDFAITutorRightSidebar() && { interactive_learn_ui: true, interactive_learn_pdf_ui: true }),
  };
  const reply = await callServerApi(`/intercom/${route}`, { method: "POST", data }).catch((error) => {
    const { transportStatusCode: status, message } = error as { transportStatusCode?: number; message: string };
    // Keeps a long reply from filling the error: of 500 characters the first 400 stay, with a mark
    // that it was cut. Exactly 400 pass unchanged.
    const text = message.length > LONGEST_REPLY ? `${message.slice(0, LONGEST_REPLY)}...(truncated)` : message;
    throw new Error(`Intercom route ${route} failed (${status ?? "no answer"}). ${text}`);
  });
  // null needs its own test, as its typeof is "object" too.
  if (typeof reply !== "object" || reply === null) {
    throw new Error(`Intercom route ${route} returned non-JSON response.`);
  }
  return reply;
}

/**
 * Only the id and title are certain after the check; other fields stay unknown and have to go
 * through textOf.
 */
type Named = Record<string, unknown> & { article_id: string; title: string };
/**
 * An entry that is null is read as an empty object, so it is refused instead of throwing. Blanks
 * do not count: a title of "  " is refused too.
 */
const isNamed = (article: unknown): article is Named => {
  const { article_id, title } = (article ?? {}) as Record<string, unknown>;
  return textOf(article_id).trim() !== "" && textOf(title).trim() !== "";
};
const textOf = (value: unknown) => (typeof value === "string" ? value : "");
