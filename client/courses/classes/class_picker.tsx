/*
 * Lets somebody type a class name, has the server judge it, and offers classes to join or to
 * create. A click hands the parent an existing class, a pending one, or one created on the spot.
 * When creation is refused, the refusal and its proposals take the place of the search result
 * until the name or the institution changes. The chosen class itself lives with the parent, which
 * passes it back as `value`.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useSearchAfterTyping } from "#client/ui/hooks/use_search_after_typing.ts";
import { BookOpenTextIcon } from "#client/ui/icons/icons.ts";
import { ChosenRow } from "./chosen_row.tsx";
import {
  type ClassOption,
  makePendingClassOption,
  optionOfClass,
  type SuggestedClass,
  suggestionsOf,
} from "./class_options.ts";
import {
  createClass,
  formatClassLabel,
  getCanonicalClassSuggestions,
  getClassSharingErrorMessage,
  getExistingClassFromError,
  type Institution,
  validateClass,
} from "./class_platform.ts";

interface ClassPickerProps {
  /**
   * Without one the field is disabled and nothing is searched.
   */
  institution: Institution | null;
  /** What is known of the course, for the check of its name. */
  classContext: string;
  initialText?: string;
  /** A new class is made only when the form is sent. */
  deferNewClassCreationUntilSubmit?: boolean;
  value: ClassOption | null;
  onChange(option: ClassOption | null): void;
}

interface Suggestions {
  offered: readonly SuggestedClass[];
  error?: string;
}
const noSuggestions: Suggestions = { offered: [] };

/** Finds the class that others attend too, or makes it. */
export function JoinOrCreateClassPicker({
  classContext,
  deferNewClassCreationUntilSubmit = false,
  initialText = "",
  institution,
  onChange,
  value,
}: ClassPickerProps): ReactElement {
  const [typed, setTyped] = useState(initialText);
  const [creating, setCreating] = useState<string>();
  // Kept with the name and institution it was given for, so that comparing them shows whether it
  // still applies.
  const [refusal, setRefusal] = useState<Suggestions & { name: string; institution: Institution }>();
  const name = typed.trim();
  // It stands there until somebody asks for something else.
  const refused = refusal?.name === name && refusal.institution === institution ? refusal : undefined;
  const findClasses = async (institutionId: string): Promise<Suggestions> => {
    const asked = { institutionId, className: name, courseCode: null, classContext };
    // A failure becomes a plain message here, and the type check below tells it from a reply.
    const reply = await validateClass(asked).catch((failure) => getClassSharingErrorMessage(failure));
    if (typeof reply === "string") return { offered: [], error: reply };
    const offered = suggestionsOf(name, reply);
    // The server's message is shown only when there is nothing to offer.
    return { offered, error: offered.length === 0 ? (reply.message ?? undefined) : undefined };
  };
  // No search is passed without an institution or a name, with a class already chosen, or while a
  // refusal stands, since the refusal would cover the result anyway.
  const [found, setSuggestions] = useSearchAfterTyping<Suggestions>(
    noSuggestions,
    institution && name && !value && !refused ? () => findClasses(institution._id) : undefined,
    [institution, name, classContext, value, refused],
  );
  const { error, offered } = refused ?? found;

  const choose = async ({ className, classRecord, courseCode }: SuggestedClass) => {
    if (classRecord) return onChange(optionOfClass(classRecord));
    if (!institution) return setSuggestions({ offered, error: translate("Select an institution first") });
    const wanted = { className: className.trim(), courseCode: courseCode?.trim() || null };
    // `offered` may come from the refusal that the next line clears, so it is copied into the
    // search result. An old error goes at the same time.
    setSuggestions({ offered });
    setRefusal(undefined);
    if (deferNewClassCreationUntilSubmit) return onChange(makePendingClassOption(institution, wanted));
    setCreating(formatClassLabel(wanted));
    try {
      onChange(optionOfClass(await createClass({ institutionId: institution._id, ...wanted, classContext })));
    } catch (failure) {
      const existing = getExistingClassFromError(failure);
      const canonical = getCanonicalClassSuggestions(failure);
      // A refusal that names an existing class and proposes nothing else is settled by choosing
      // that class. With proposals, the user has to pick.
      if (canonical.length === 0 && existing) return onChange(optionOfClass(existing));
      const label = formatClassLabel(wanted).trim();
      // The field must hold the same text as the refusal, or the refusal would not count as
      // current. For the code “BIO 1” and the name “Biology” both become “BIO 1 Biology”; had the
      // field kept “bio”, the error would stay hidden.
      setTyped(label);
      setRefusal({ name: label, institution, offered: canonical, error: getClassSharingErrorMessage(failure) });
    } finally {
      // Runs after the early return above as well, so the field does not stay disabled.
      setCreating(undefined);
    }
  };

  if (value) return <ChosenRow icon={BookOpenTextIcon} name={value.label} onClear={() => onChange(null)} />;
  return (
    <div className="flex flex-col gap-1">
      <TextField
        label={translate("Class")}
        hint={creating ? translate("Creating “{{name}}”…", { name: creating }) : translate("That others attend too")}
        value={typed}
        error={error}
        disabled={!institution || !!creating}
        onChange={setTyped}
      />
      {offered.map((suggestion) => (
        <button
          key={formatClassLabel(suggestion)}
          type="button"
          className="flex h-8 items-center gap-2 rounded-sm px-2 text-start text-ui hover:zq-clr-background-secondary"
          onClick={() => void choose(suggestion)}
        >
          <span className="min-w-0 flex-1 truncate font-medium">{formatClassLabel(suggestion)}</span>
          <span className="text-sm zq-clr-content-secondary">
            {suggestion.classRecord ? translate("Join") : translate("New class")}
          </span>
        </button>
      ))}
    </div>
  );
}
