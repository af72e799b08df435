/*
 * Lets the model go past the notes: it fetches a web page as text, reports on the signed-in
 * account, offers a new name and opens a document. Each handler pairs a zod schema for its
 * arguments with an execute step, and what can't be done comes back as an error result with a
 * sentence for the model. A fetched page goes from the address check through the server's HTML to
 * plain text cut at a word limit. A name is only handed on as a proposal, while opening a document
 * acts at once.
 */
import { z } from "zod";
import { linesToText } from "#client/editor/clipboard/copied_lines.ts";
import { htmlToLineTree } from "#client/editor/clipboard/html/html_lines.ts";
import { findSharedNote, sharedName } from "#client/model/zib/shared_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { countWords, firstWords, MOST_WORDS } from "../contexts/context_text.ts";
import { type AIAgentToolHandler, askToRead, makeToolErrorResult } from "./tool_handler.ts";

const DAY_MS = 86_400_000;
const LONGEST_NAME = 100;

/**
 * Has to match what withNamedImages writes. The address runs on to the last closing bracket before
 * white space, so "![a](x)![b](y)" without a blank between would count as one image.
 */
const imageLink = /!\[[^\]]*\]\((\S+)\)/g;

/** A text has no place for an image. By its address the model can look at it, or show it. */
function withNamedImages(html: string): string {
  const page = new DOMParser().parseFromString(html, "text/html");
  // Relative addresses are left alone, since in a parsed document they would resolve against the
  // app's own address and not that of the fetched page.
  for (const image of page.querySelectorAll<HTMLImageElement>("img[src^=http]")) {
    // Apart from the next one, or their addresses would run together.
    image.replaceWith(` ![${image.alt.replace(/[[\]\s]+/g, " ").trim()}](${image.src}) `);
  }
  return page.body.innerHTML;
}

/** Beyond the notes: web pages, the account, and what is on screen. */
export const outsideTools: Readonly<Record<string, AIAgentToolHandler>> = {
  read_url: {
    args: z.object({ url: z.string().trim() }),
    async execute({ url }, { isKnownUrl, isNamedUrl, signal }) {
      // This has to come first: an address that is named but not yet known ends here, and the
      // check below would turn it down.
      if (!isKnownUrl(url) && isNamedUrl(url)) return askToRead(url);
      if (!/^https?:\/\//i.test(url) || !isKnownUrl(url)) {
        return makeToolErrorResult(
          "Only read URLs from user messages, agent context, or earlier tool results, as written there apart from a trailing slash.",
        );
      }
      const data = { url, updateCache: false };
      const page = await callServerApi("/files/get_readable_file", { method: "POST", data, signal });
      // HTML that comes together with an error still counts as a failure.
      if (typeof page?.html !== "string" || page.error) {
        return makeToolErrorResult(String(page?.error ?? "").trim() || "Failed to read external URL.");
      }
      const words = linesToText(await htmlToLineTree(withNamedImages(page.html))).trim();
      if (words === "") return makeToolErrorResult("No readable text found at this URL.");
      const { text, isCut } = firstWords(words, MOST_WORDS);
      // If 1200 words were found and 1000 kept, this gives 1000 and 1200, and the note speaks of
      // 200 cut off.
      const [included, all] = [countWords(text), countWords(words)];
      const note = `This webpage response was truncated at ${included} words and ${all - included} words were cut off. If you need more detail, ask a narrower question about the page.`;
      // Image addresses are collected from the cut text, so images after the cut are not listed.
      return {
        result: {
          ...{ ok: true, url, content: isCut ? `${text}\n\n${note}` : text, was_truncated: isCut },
          ...{ omitted_word_count: all - included, included_word_count: included },
          image_references: [...text.matchAll(imageLink)].map(([, address]) => address),
        },
      };
    },
    sourceTexts: ({ content, image_references: images = [] }) => [content, ...images],
  },

  get_user_info: {
    args: z.object({}),
    async execute() {
      const user = SignInStore.get()?.user as
        | { username?: string; displayName?: string; createdAt?: unknown }
        | undefined;
      if (!user) return makeToolErrorResult("No logged-in user found.");
      const createdAt = new Date(user.createdAt as string).getTime();
      // A missing date needs its own test, because new Date(null) is a valid time in 1970 and not
      // NaN.
      if (!user.createdAt || Number.isNaN(createdAt)) {
        return makeToolErrorResult("Unable to determine account creation date.");
      }
      // Whole days, rounded down: 36 hours give 1. A creation time ahead of the app's clock gives
      // 0.
      const age = Math.max(0, Math.floor((currentTimeMs() - createdAt) / DAY_MS));
      const username = settingsTable.realUserNameForAi.get().trim() || (user.username ?? user.displayName ?? "");
      return { result: { ok: true, username, account_age_days: age } };
    },
    getResultSummary: ({ username, account_age_days: numDays }) =>
      translate("Loaded user info for {{username}} ({{numDays,number}} days old)", {
        username: username || translate("unknown user"),
        numDays,
      }),
  },

  set_user_name: {
    args: z.object({ name: z.string().trim().min(1).max(LONGEST_NAME) }),
    execute: async ({ name }) => ({
      result: { ok: true, message: "The user sees the name with a button. It is not changed before they press it." },
      proposal: { kind: "user_name", name },
    }),
  },

  open_doc: {
    args: z.object({ id: z.string() }),
    async execute({ id }) {
      const zib = await findSharedNote(id);
      // A note that isn't found and one that is no document get the same answer.
      if (!zib?.isTaggedAsDocument()) return makeToolErrorResult("Document not found.");
      await zib.zoomIntoZib();
      return { result: { ok: true, document_id: id, document_name: sharedName(zib), opened: true } };
    },
    getResultSummary: ({ document_name }) => translate("Opened {{documentName}}", { documentName: document_name }),
  },
};
