/*
 * Turns a typed name into a school that the server knows. Confirming searches first: an exact
 * match is taken, other results are offered as choices, and without results the name is sent to be
 * created. If a request fails, a panel for that name lets the user try the creation again or type
 * another. One state object holds the current step, and each update replaces it whole, so a key
 * that is left out is cleared.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { HouseIcon } from "#client/ui/icons/icons.ts";
import { ChosenRow } from "./chosen_row.tsx";
import { createInstitution, type Institution, searchInstitutions, suggestedInstitutionOf } from "./class_platform.ts";

/**
 * A letter, then 1 to 119 letters, marks, digits, spaces or listed signs, so 2 to 120 characters
 * in all. “Elm School” passes; “3rd School” fails at its first character and “E” by its length.
 */
const schoolName = /^\p{L}[\p{L}\p{M}\p{N} .,'’&()/-]{1,119}$/u;

interface SchoolLookupFieldProps {
  initialName?: string;
  value: Institution | null;
  onChange(school: Institution | null): void;
}

/**
 * `notFound` opens the panel for an unknown name and `similar` the list of choices; with neither,
 * the field stands alone.
 */
interface State {
  busy?: "confirming" | "creating";
  notFound?: string;
  error?: string;
  /** None has exactly this name, but one may be meant. */
  similar?: readonly Institution[];
}

const MOST_SIMILAR = 5;
const choice = "h-8 truncate rounded-sm px-2 text-start font-medium hover:zq-clr-background-secondary";

/** Confirms a school by its name, or adds it to those that are known. */
export function SchoolLookupField({ initialName = "", onChange, value }: SchoolLookupFieldProps): ReactElement {
  const [typed, setTyped] = useState(initialName);
  const [{ busy, error, notFound, similar }, setState] = useState<State>({});

  // `isNew` is set by the button that adds the name in spite of similar schools. It skips the list
  // of choices but not the search, so a school with exactly this name is still taken and not
  // created again.
  const confirm = async ({ isNew = false } = {}) => {
    const name = typed.trim();
    // The Enter key gets here without the button, so the button's conditions are checked again.
    if (!name || busy) return;
    if (!schoolName.test(name)) return setState({ error: translate("Please enter the full name of your school.") });
    setState({ busy: "confirming" });
    try {
      const found = await searchInstitutions(name);
      // Case and outer blanks don't count: “elm school” matches “Elm School”.
      const isIt = (school: Institution) => school.name.trim().toLowerCase() === name.toLowerCase();
      const known = found.find(isIt);
      // Stops without a choice, since the user has to say which school is meant or that theirs is
      // new. An empty result goes on to the creation without asking.
      if (!known && !isNew && found.length > 0) return setState({ similar: found.slice(0, MOST_SIMILAR) });
      onChange(known ?? (await createInstitution(name)));
      setState({});
    } catch (refusal) {
      // A failed search and a refused creation both end here. Only a refusal that proposes a name
      // or an existing school gets the longer text.
      const error = suggestedInstitutionOf(refusal).name
        ? translate(
            'We could not confirm "{{schoolName}}" as a valid school. Please use the official name or choose a recognized school.',
            { schoolName: name },
          )
        : translate('No school match found for "{{schoolName}}"', { schoolName: name });
      // Keeps the name as it was tried, for the panel to show and to create.
      setState({ notFound: name, error });
    }
  };
  const create = async () => {
    // `notFound` has to be passed along here and after a failure, or the panel would give way to
    // the text field.
    setState({ busy: "creating", notFound });
    try {
      // Only the panel calls this, and it is shown only while `notFound` is set.
      onChange(await createInstitution(notFound!));
      setState({});
    } catch (refusal) {
      // Here the refusal's own message is shown, unless it is blank.
      const message = refusal instanceof Error ? refusal.message.trim() : "";
      setState({ notFound, error: message || translate("Failed to create school.") });
    }
  };

  if (value) return <ChosenRow icon={HouseIcon} name={value.name} onClear={() => onChange(null)} />;
  if (notFound) {
    const isCreating = busy === "creating";
    return (
      <div className="flex flex-col gap-2 rounded-md border p-4 text-ui">
        <p className="font-semibold">{translate("We couldn’t find “{{name}}”", { name: notFound })}</p>
        <p className="zq-clr-content-secondary">
          {translate("Check the spelling, or add it as a new school. We’ll check that it’s a real school first.")}
        </p>
        {error && (
          <p role="alert" className="zq-clr-content-danger">
            {error}
          </p>
        )}
        <Button kind="primary" isLoading={isCreating} disabled={isCreating} onClick={() => void create()}>
          {translate("Create new school")}
        </Button>
        {!isCreating && <Button onClick={() => setState({})}>{translate("Type a different name")}</Button>}
      </div>
    );
  }
  return (
    <div className="flex flex-col items-start gap-2">
      <TextField
        className="w-full"
        label={translate("School")}
        value={typed}
        error={error}
        disabled={!!busy}
        hint={busy && translate("Looking for “{{name}}”…", { name: typed.trim() })}
        onChange={(text) => {
          // The error and the similar schools belonged to the old text, so they go with any edit.
          setTyped(text);
          setState({});
        }}
        onKeyDown={(event) => {
          if (event.key !== "Enter") return;
          // Keeps Enter from also submitting a form that the field may stand in.
          event.preventDefault();
          void confirm();
        }}
      />
      {/* Leaving the field is no confirmation: an unknown name becomes a school for everybody. */}
      {!similar && (
        <Button disabled={!typed.trim() || !!busy} isLoading={!!busy} onClick={() => void confirm()}>
          {translate("Find it")}
        </Button>
      )}
      {similar && (
        <div className="flex w-full flex-col gap-1 text-ui">
          {similar.map((school) => (
            <button key={school._id} type="button" className={choice} onClick={() => onChange(school)}>
              {school.name}
            </button>
          ))}
          <button type="button" className={choice} onClick={() => void confirm({ isNew: true })}>
            {translate("Add “{{name}}” as a new school", { name: typed.trim() })}
          </button>
        </div>
      )}
    </div>
  );
}
