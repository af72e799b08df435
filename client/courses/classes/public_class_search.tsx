/*
 * Searches the classes of all schools for the typed words and hands the chosen one to the parent.
 * The initial text is searched like typed text, so matches can appear before anybody types.
 */
import { useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useSearchAfterTyping } from "#client/ui/hooks/use_search_after_typing.ts";
import { type ClassRecord, formatClassLabel, searchPublicClasses } from "./class_platform.ts";

interface Found {
  classes: readonly ClassRecord[];
  /**
   * Tells a failed search from one that found nothing, as both have an empty list.
   */
  hasFailed?: boolean;
}
const nothing: Found = { classes: [] };

/** Most classes are there already: their name is enough to find them. */
export function PublicClassSearch({
  initialText,
  onChoose,
}: {
  initialText: string;
  onChoose(found: ClassRecord): void;
}) {
  const [typed, setTyped] = useState(initialText);
  const words = typed.trim();
  // A rejection is turned into an ordinary result, so a failure replaces the earlier matches and
  // shows its message.
  const search = (): Promise<Found> =>
    searchPublicClasses(words).then(
      (classes) => ({ classes }),
      () => ({ classes: [], hasFailed: true }),
    );
  // Blank text passes no search, and the trimmed words are the dependency, so a blank added at the
  // end changes nothing.
  const [{ classes, hasFailed }] = useSearchAfterTyping(nothing, words ? search : undefined, [words]);
  return (
    <div className="flex flex-col gap-1">
      <TextField
        label={translate("Find your class")}
        value={typed}
        onChange={setTyped}
        onFocus={({ target }) => target.select()}
      />
      {hasFailed && <p className="text-ui zq-clr-content-danger">{translate("Search failed.")}</p>}
      {classes.map((each) => (
        <button
          key={each._id}
          type="button"
          className="h-8 truncate rounded-sm px-2 text-start font-medium text-ui hover:zq-clr-background-secondary"
          onClick={() => onChoose(each)}
        >
          {formatClassLabel(each)}
        </button>
      ))}
    </div>
  );
}
