/*
 * Fetches an article's page anew and puts it in place of the stored one, with a way back. The new
 * text is first rendered off screen and compared with what is shown, and if too much would be
 * lost, the user is asked. Nothing is stored or shown before that, so a failed fetch or a refusal
 * leaves the article as it was. After the replacement, a toast offers to restore the earlier
 * values and show their text.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { ArticleError, messageOfFailure } from "./article_errors.ts";
import { type Article, fetchArticle } from "./fetch_article.ts";
import { renderArticle } from "./render_article.ts";
import { findRange, type StoredRange } from "./text_ranges.ts";
import { indexWebHighlights } from "./web_highlights.ts";
import { addressOfWebSource, keepArticle, loadArticle } from "./web_source.ts";

const { Link } = BuiltInPowerupCode;
const { FileURL, Title } = PowerupSlotCodes.Link;
const UNDO_MS = 15_000;

/**
 * The page as it is now takes the place of the article on screen. A site may send less by then, such as an invitation to
 * subscribe: then the user decides. `show` gets what is to be read from now on.
 */
export async function readAgain(source: ZibObject, shown: Element, show: (html: string) => unknown): Promise<void> {
  let article: Article;
  try {
    article = await fetchArticle(addressOfWebSource(source) ?? "", source.owner, [source]);
  } catch (error) {
    console.warn("A page could not be read again", error);
    // An error of another sort, such as one thrown by a broken connection, is reported like an
    // incomplete page. A kind without a message of its own gets the general sentence.
    const kind = error instanceof ArticleError ? error.kind : "Incomplete";
    toast.error(messageOfFailure(kind) || translate("This page can't be read"));
    return;
  }
  // Highlights are found by paths from the article's root, so the new text needs a root of its own
  // to be searched like the shown one.
  const page = document.createElement("article");
  page.append(await renderArticle(article.html, source.owner));
  const index = indexWebHighlights(source);
  const highlights = await index.getHighlightsAsync();
  index.dispose();
  if (losesText(shown, page, highlights)) {
    const question = translate(
      "The page lacks much of the saved article now, or passages that you have marked. Replace the saved article?",
    );
    const isReplaced = await confirmUser(question, {
      acceptButtonLabel: translate("Replace it"),
      cancelButtonLabel: translate("Keep the saved article"),
      buttonKind: "danger",
    });
    if (!isReplaced) return;
  }
  const takeBack = await replaceArticle(source, article);
  await show(article.html);
  const run = () => void takeBack().then(show);
  toast.success(translate("The page was read again."), {
    id: `readAgain:${source._id}`,
    autoClose: UNDO_MS,
    action: { label: translate("Undo"), run },
  });
}

/** Answers what brings the article of before back, and its text. */
async function replaceArticle(source: ZibObject, article: Article): Promise<() => Promise<string>> {
  // Read before `keepArticle` runs, so that these are the values of the earlier article. A slot
  // without a value is remembered as empty text and written back as such.
  const before = [FileURL, Title].map((slot) => [slot, source.getPowerupProperty(Link, slot) ?? ""] as const);
  await keepArticle(source, article);
  return async () => {
    // Both slots go back within one guarantee and stay out of the history. The text is loaded only
    // after that, when the slots name the earlier article again.
    await writeGuarantee("takeArticleBack", { pauseUndoRedo: true }, async () => {
      for (const [slot, value] of before)
        await source.setPowerupProperty(Link, slot, [value], { storeInHistory: false });
    });
    return loadArticle(source);
  };
}

/** Whether a marked passage is gone, or more than half of all words. */
function losesText(before: Element, after: Element, highlights: readonly StoredRange[]): boolean {
  // Counts characters other than blanks, so that a different layout of the source makes no
  // difference. With 1000 before, 499 now are a loss and 500 are not. A highlight that can't be
  // found in the shown text either doesn't count as lost.
  const lengthOf = ({ textContent }: Element) => textContent!.replace(/\s+/g, "").length;
  return (
    lengthOf(after) < lengthOf(before) / 2 ||
    highlights.some((highlight) => findRange(before, highlight) && !findRange(after, highlight))
  );
}
