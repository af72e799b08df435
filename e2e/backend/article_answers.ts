/*
 * Keeps published articles in a map in memory and answers the requests that publish, list, read
 * and withdraw them. What is published goes into the map, and the lists and the reading path find
 * it there. Around this stand fixed answers for study decks, groups, profiles and the team. The
 * map is made with each call of the function, so every set of answers begins without articles.
 */
import { randomUUID } from "node:crypto";
import type { Answers } from "./answers.ts";
import type { TestBackend } from "./test_backend.ts";

interface Article {
  _id: string;
  owner?: string;
  zibId: string;
  title: string;
  publishingLevel: string;
  version: { _id: string; rootZibId: string; zib: unknown };
}

/** Documents that people share. `backend.reply` under a path gives another answer. */
export function articleAnswers(backend: TestBackend): Answers {
  const articles = new Map<string, Article>();
  // The version is taken out because it carries the whole content, and a list gives only the data
  // about each article.
  const listed = (isIn: (article: Article) => boolean) => ({
    body: { articles: [...articles.values()].filter(isIn).map(({ version: _, ...article }) => article) },
  });
  const base = "/api/platform/articles";
  const deck = {
    _id: "deck1",
    title: "Cells",
    filtered_outline: "# Cells\n- The nucleus holds the DNA",
    cards: [],
    quiz: [],
  };
  // The prepared reply is looked up under the GET path even when a rating is sent, so one reply
  // serves both paths.
  const studyDeck: Answers[string] = (call) => ({
    body: backend.replyTo("GET /api/community_v2/study_decks/:id", call) ?? deck,
  });
  return {
    "GET /api/community_v2/study_decks/:id": studyDeck,
    "/api/community_v2/study_decks/:id/rating": studyDeck,
    "/api/community_v2/learn/search": () => ({
      body: { studyDecks: [{ _id: deck._id, title: deck.title }], hasMore: false },
    }),
    [`${base}/publish`]({ body, userId }) {
      const { publishingLevel, title, zib, zibId } = body;
      // A note that is published again keeps the id of its article. Publishing the same zibId
      // twice gives the same articleId both times, with the second title, level and content, and a
      // new version id.
      const _id = [...articles.values()].find((each) => each.zibId === zibId)?._id ?? randomUUID();
      const version = { _id: randomUUID(), rootZibId: zibId, zib };
      articles.set(_id, { _id, owner: userId, publishingLevel, title, zibId, version });
      return { body: { articleId: _id } };
    },
    // The answer tells whether there was such an article: true the first time, false when it is
    // withdrawn again.
    [`${base}/:id/unpublish`]: ({ params }) => ({ body: { unpublished: articles.delete(params.id!) } }),
    [`${base}/:id/report`]: () => ({ body: {} }),
    [`${base}/:id/prime`]: () => ({ body: {} }),
    [`${base}/published-unlisted`]: ({ userId }) =>
      listed(({ owner, publishingLevel }) => owner === userId && publishingLevel === "UNLISTED"),
    "GET /api/platform/public/articles/owner/:id": ({ params }) =>
      listed(({ owner, publishingLevel }) => owner === params.id && publishingLevel === "PUBLIC"),
    "/admin/articles/unlist": ({ body, user }) => {
      if (!user?.rights?.includes("ADMIN_CONTENT_SHARING")) return { refuse: "FORBIDDEN" };
      // An unknown id changes nothing and gets the same empty answer.
      const article = articles.get(body.id);
      if (article) article.publishingLevel = "UNLISTED";
      return { body: {} };
    },
    "/api/platform/groups/:id/get": ({ params }) => ({ body: { _id: params.id, name: `Group ${params.id}` } }),
    "GET /api/platform/public/profiles/:username": () => ({ body: { userId: "userA", displayName: "Ada" } }),
    "/notifications/get_notifications": (call) => ({ body: backend.replyTo("notifications", call, []) }),
    "GET /api/platform/public/team_members": () => ({
      body: [
        { sorting_index: 2, name: "Grace", position: "Cards" },
        { sorting_index: 1, name: "Ada" },
      ],
    }),
    "GET /api/platform/public/articles/:id"(call) {
      // A prepared reply comes before the map, so a test can have an article read that nobody has
      // published.
      const own = backend.replyTo("GET /api/platform/public/articles/:id", call);
      const found = articles.get(call.params.id!);
      if (own) return { body: own };
      if (!found) return { refuse: "NOT_FOUND" };
      const { version, ...article } = found;
      // Article and version are sent side by side. The stored version has neither articleId nor
      // title, so both are added from the article.
      return { body: { article, articleVersion: { ...version, articleId: found._id, title: found.title } } };
    },
  };
}
