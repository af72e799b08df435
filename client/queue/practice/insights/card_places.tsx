/*
 * Lists where a card comes from and which documents it stands in, as buttons that lead there.
 * CardPlaces gathers documents and sources reactively, and looks up a learned place asynchronously
 * when the card has no recorded source sentence id. The "Sources" group holds the quoted sentence,
 * the learned place and the remaining sources; a group with nothing in it is left out, heading
 * included.
 */
import type { ReactElement, ReactNode } from "react";
import { type LearnedPlace, learnedPlaceOf } from "#client/model/payloads/learned_place.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { cardOrigins } from "../needs.ts";

/** Reactive. Of the card itself and of the documents in which it stands. */
export function sourcesOfCard(zib: ZibObject): ZibObject[] {
  // The card's own sources come first, and getSources is called on it just when it has the Sources
  // powerup. The Set then drops repeats, such as a source shared by two documents; it compares
  // object identity, not ids.
  const own = zib.hasPowerup(BuiltInPowerupCode.Sources) ? zib.getSources() : [];
  return [...new Set([...own, ...zib.documentsIn().flatMap((document) => document.getSources())])];
}

/** What the card was made of, and where it stands. No AI is asked for that. */
export function CardPlaces({ zib }: { zib: ZibObject }): ReactElement | null {
  const { documents, sources } = useReactive(
    () => ({ documents: zib.documentsIn(), sources: sourcesOfCard(zib) }),
    [zib],
    "placesOfCard",
  );
  // The sentence is quoted when both it and the id of its zib are present; one without the other
  // shows no quote.
  const { [ZibFieldKeys.SOURCE_SENTENCE]: sentence, [ZibFieldKeys.SOURCE_SENTENCE_ZIB_ID]: sentenceIn } = zib;
  // With a recorded sentence id the lookup is skipped, so the quote and the learned place never
  // appear together. The id is among the dependencies because the result turns on it.
  const learned = useAsync(async () => (sentenceIn ? undefined : learnedPlaceOf(zib)), [zib, sentenceIn]);
  // A source that is already shown as the learned place is filtered out by id below, so it isn't
  // listed twice, once with pages and once without.
  return (
    <>
      {(sources.length > 0 || learned || (sentence && sentenceIn)) && (
        <Places title={translate("Sources")}>
          {sentence && sentenceIn && (
            <Place onOpen={() => void cardOrigins().show(zib)}>
              <q>{sentence}</q>
            </Place>
          )}
          {learned && <Place onOpen={() => void cardOrigins().show(zib)}>{nameOfPlace(learned)}</Place>}
          {sources
            .filter(({ _id }) => _id !== learned?.source._id)
            .map((source) => (
              <Place key={source._id} onOpen={() => void source.goToZib()}>
                {source.getKeyAsString()}
              </Place>
            ))}
        </Places>
      )}
      {documents.length > 0 && (
        <Places title={translate("Documents In")}>
          {documents.map((document) => (
            <Place key={document._id} onOpen={() => void document.goToZib()}>
              {titleOrUntitled(document)}
            </Place>
          ))}
        </Places>
      )}
    </>
  );
}

function nameOfPlace({ pages, source }: LearnedPlace): string {
  const title = titleOrUntitled(source);
  // For one page, first and last are the same: [12] gives "p. 12", while [12, 13, 14] gives "pp.
  // 12–14". This relies on pages being in ascending order. With no pages both are undefined, and
  // the title stands alone, as it also does for a page 0.
  const [first, last = first] = [pages[0], pages.at(-1)];
  if (!first || !last) return title;
  return first === last
    ? translate("{{title}}, p. {{page,number}}", { title, page: first })
    : translate("{{title}}, pp. {{first,number}}–{{last,number}}", { title, first, last });
}

function Places({ title, children }: { title: string; children: ReactNode }): ReactElement {
  return (
    <section className="flex flex-col items-start">
      <h3 className="mb-1 font-semibold text-ui zq-clr-content-secondary">{title}</h3>
      {children}
    </section>
  );
}

/**
 * The negative start margin cancels the padding, so the text lines up with the heading while the
 * hover background reaches past it.
 */
function Place({ onOpen, children }: { onOpen(): void; children: ReactNode }): ReactElement {
  return (
    <button
      type="button"
      className="max-w-full rounded-sm px-1.5 py-0.5 text-start -ms-1.5 hover:zq-clr-background-tertiary"
      onClick={onOpen}
    >
      {children}
    </button>
  );
}
