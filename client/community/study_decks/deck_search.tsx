import { type ReactElement, useEffect, useState } from "react";
import { z } from "zod";
import { pages } from "#client/model/decks/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";

const LIMIT = 10;
const TYPING_PAUSE_MS = 400;

const found = z.looseObject({
  studyDecks: z.array(z.looseObject({ _id: z.string(), title: z.string() })).catch([]),
  hasMore: z.boolean().catch(false),
});
type Found = z.infer<typeof found>;

const searchCommunityLearn = (q: string, page: number): Promise<Found> =>
  callServerApi("/api/community_v2/learn/search", { method: "POST", data: { limit: LIMIT, q, page }, schema: found });

export function openDeckSearch(): void {
  setPopupContent(<DeckSearch />, { title: translate("Study decks"), size: "sm" });
}

function DeckSearch(): ReactElement {
  const [typed, setTyped] = useState("");
  const [tries, setTries] = useState(0);
  const [decks, setDecks] = useState<Found["studyDecks"]>([]);
  const [nextPage, setNextPage] = useState<number>();
  const [hasFailed, setFailed] = useState(false);
  const words = typed.trim();

  // biome-ignore lint/correctness/useExhaustiveDependencies: another try asks the same again
  useEffect(() => {
    setFailed(false);
    setDecks([]);
    setNextPage(undefined);
    if (!words) return;
    let isWanted = true;
    const timer = setTimeout(async () => {
      try {
        const { hasMore, studyDecks } = await searchCommunityLearn(words, 0);
        if (!isWanted) return;
        setDecks(studyDecks);
        setNextPage(hasMore ? 1 : undefined);
      } catch {
        if (isWanted) setFailed(true);
      }
    }, TYPING_PAUSE_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [words, tries]);

  const showMore = async (page: number) => {
    setNextPage(undefined);
    const { hasMore, studyDecks } = await searchCommunityLearn(words, page).catch(() => ({
      hasMore: false,
      studyDecks: [],
    }));
    setDecks((before) => [...before, ...studyDecks]);
    setNextPage(hasMore ? page + 1 : undefined);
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
