/*
 * Lets somebody type a topic into a popup and lists the shared study decks that match, ten at a
 * time. The typed words go through the typing hook to the server, and the reply is turned into one
 * state value holding the decks, the next page and a failure flag. Further pages are added to that
 * value, and picking a deck closes the popup before the deck's page opens.
 */
import { type ReactElement, useState } from "react";
import { z } from "zod";
import { pages } from "#client/model/decks/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useSearchAfterTyping } from "#client/ui/hooks/use_search_after_typing.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";

const LIMIT = 10;

/**
 * A reply with a malformed list reads as no decks, and a missing `hasMore` as false, so neither
 * makes the search fail.
 */
const found = z.looseObject({
  studyDecks: z.array(z.looseObject({ _id: z.string(), title: z.string() })).catch([]),
  hasMore: z.boolean().catch(false),
});
type Found = z.infer<typeof found>;

const searchCommunityLearn = (q: string, page: number): Promise<Found> =>
  callServerApi("/api/community_v2/learn/search", { method: "POST", data: { limit: LIMIT, q, page }, schema: found });

interface Shown {
  /**
   * Decks of all pages loaded so far, in the order they came.
   */
  decks: Found["studyDecks"];
  /**
   * Counted from 0. Undefined hides the "Show more" button: after page 0 with more to come it is
   * 1.
   */
  nextPage?: number;
  hasFailed?: boolean;
}
const nothing: Shown = { decks: [] };
const shownOf = ({ hasMore, studyDecks }: Found, page: number): Shown => ({
  decks: studyDecks,
  nextPage: hasMore ? page + 1 : undefined,
});

export function openDeckSearch(): void {
  setPopupContent(<DeckSearch />, { title: translate("Study decks"), size: "sm" });
}

function DeckSearch(): ReactElement {
  const [typed, setTyped] = useState("");
  // Counted up only to change the hook's dependencies, so that the same words can be searched
  // again after a failure.
  const [tries, setTries] = useState(0);
  const words = typed.trim();
  // Catches its own errors, so a failure reaches the popup as a state with a button to try again.
  const search = async (): Promise<Shown> => {
    try {
      return shownOf(await searchCommunityLearn(words, 0), 0);
    } catch {
      return { ...nothing, hasFailed: true };
    }
  };
  const [shown, setShown] = useSearchAfterTyping(nothing, words ? search : undefined, [words, tries]);
  const { decks, hasFailed, nextPage } = shown;

  const showMore = async (page: number) => {
    // A fresh object each time, since its identity is compared below. Without `nextPage` the
    // button is gone while the page loads, so it can't be asked for twice. A failed load puts the
    // same page number back and keeps the decks already shown.
    const waiting = { ...shown, nextPage: undefined };
    setShown(waiting);
    const more = await searchCommunityLearn(words, page).then(
      (found) => shownOf(found, page),
      () => ({ decks: [], nextPage: page }),
    );
    // Other words may have been typed meanwhile.
    setShown((now) => (now === waiting ? { ...more, decks: [...waiting.decks, ...more.decks] } : now));
  };
  const open = async (studyDeckId: string) => {
    await closePopup();
    pages().open("StudyDeck", { studyDeckId });
  };
  return (
    <div className="flex flex-col gap-2">
      <TextField label={translate("Topic")} autoFocus value={typed} onChange={setTyped} />
      {decks.map(({ _id, title }) => (
        <button
          key={_id}
          type="button"
          className="h-9 truncate rounded-sm px-2 text-start font-medium text-ui hover:zq-clr-background-secondary"
          onClick={() => void open(_id)}
        >
          {title}
        </button>
      ))}
      {nextPage !== undefined && (
        <Button kind="quiet" className="self-start" onClick={() => void showMore(nextPage)}>
          {translate("Show more")}
        </Button>
      )}
      {hasFailed && (
        <div className="flex items-center gap-3 text-ui">
          {translate("Search failed.")}
          <Button size="small" onClick={() => setTries((count) => count + 1)}>
            {translate("Try again")}
          </Button>
        </div>
      )}
    </div>
  );
}
