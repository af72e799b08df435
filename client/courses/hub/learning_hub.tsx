/*
 * Lays out a list of articles beside the text of one of them. Which one is open is not kept as
 * state here: a click opens the hub again with another page value, and the render that follows
 * looks the article up by it.
 */
import type { ReactElement } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { type Article, learningArticles } from "./articles.ts";

/** A few pages on how learning works, beside the list of them. */
export function LearningHub({ page = "" }: { page?: string }): ReactElement {
  const articles = learningArticles();
  // A page that no article has falls back to the first, so learningArticles must give at least
  // one. The buttons compare by identity, which works since both sides come from this same array.
  const shown = articles.find((article) => article.page === page) ?? articles[0]!;
  return (
    <div className="@container h-full">
      <div className="flex h-full flex-col @2xl:flex-row">
        <nav aria-label={translate("How learning works")} className="shrink-0 p-6 @2xl:w-60 @2xl:pt-11">
          <ul className="flex flex-wrap gap-1 @2xl:flex-col">
            {articles.map((article) => (
              <li key={article.page}>
                <button
                  type="button"
                  aria-current={article === shown ? "page" : undefined}
                  className={`w-full rounded-sm px-2 py-1 text-start text-ui ${article === shown ? "font-semibold zq-clr-background-secondary" : "zq-clr-content-secondary hover:zq-clr-background-secondary"}`}
                  onClick={() => pages().open("LearningHub", { page: article.page || undefined })}
                >
                  {article.title}
                </button>
              </li>
            ))}
          </ul>
        </nav>
        <ArticleText key={shown.page} article={shown} />
      </div>
    </div>
  );
}

/**
 * LearningHub keys this by page, so another article mounts afresh and starts scrolled to the top.
 * Headings within an article, and paragraphs within a section, serve as keys and must differ.
 */
function ArticleText({ article: { lead, sections, title } }: { article: Article }): ReactElement {
  return (
    <article className="min-h-0 flex-1 overflow-y-auto px-6 pt-11 pb-16">
      <div className="mx-auto max-w-[720px] text-md leading-relaxed">
        <h1 className="font-[650] text-3xl">{title}</h1>
        <p className="mt-4 text-lg zq-clr-content-secondary">{lead}</p>
        {sections.map(({ heading, paragraphs }) => (
          <section key={heading} className="mt-8">
            <h2 className="font-semibold text-xl">{heading}</h2>
            {paragraphs.map((paragraph) => (
              <p key={paragraph} className="mt-3">
                {paragraph}
              </p>
            ))}
          </section>
        ))}
      </div>
    </article>
  );
}
