import type { ClassRecord, ClassSuggestion, ClassValidation, Institution } from "./class_platform.ts";
import { formatClassLabel } from "./class_platform.ts";

/** A class to choose: one that is there, or one to be made. */
export type ClassOption =
  | { value: string; label: string; classRecord: ClassRecord }
  | {
      value: string;
      label: string;
      pendingCreate: ClassSuggestion & { institutionId: string; institutionName: string };
    };

export interface SuggestedClass extends ClassSuggestion {
  /** Of one that is there. */
  classRecord?: ClassRecord;
}

export const optionOfClass = (classRecord: ClassRecord): ClassOption => ({
  value: classRecord._id,
  label: formatClassLabel(classRecord),
  classRecord,
});

/** One that is only made when its form is sent. */
export function makePendingClassOption({ _id, name }: Institution, suggestion: ClassSuggestion): ClassOption {
  const label = formatClassLabel(suggestion);
  const pendingCreate = { institutionId: _id, institutionName: name, ...suggestion };
  return { value: `pending:${_id}:${label.toLowerCase()}`, label, pendingCreate };
}

/** What to offer for a typed name. */
export function suggestionsOf(typed: string, reply: ClassValidation): SuggestedClass[] {
  const { canonicalClass, decision, existingClass, suggestedClasses } = reply;
  if (existingClass && ["allow", "use_existing"].includes(decision)) {
    const { className, courseCode } = existingClass;
    return [{ className, courseCode: courseCode?.trim() || null, classRecord: existingClass }];
  }
  if (decision === "allow" || (decision === "use_canonical" && canonicalClass)) {
    const first = { className: canonicalClass?.className || typed, courseCode: canonicalClass?.courseCode || null };
    return [first, ...suggestedClasses];
  }
  return suggestedClasses;
}
