/*
 * Builds the menu entries with which an administrator acts on a class for all its users, and
 * deletes a shared item for everybody. The dangerous actions pass through one helper that asks
 * first, runs the request and turns its outcome into a toast and a boolean, so callers have no
 * refusal to catch. Making a picture goes its own way, into a module that is loaded on demand.
 */
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { isAdministrator } from "#client/settings/account/accounts.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import {
  deleteClassItemAsAdmin,
  getClass,
  hideClassAsAdmin,
  hideInstitutionAsAdmin,
  type SharedClassItem,
} from "./class_platform.ts";

/** What administrators can do for everybody, or take away. Nothing for others. Reactive. */
export function moderationOfClass(classId: string): MenuEntry[] {
  if (!isAdministrator()) return [];
  // Runs only after the confirmation and inside the helper's `try`, so a failed lookup of the
  // school shows as an error toast too.
  const hideSchool = async () => hideInstitutionAsAdmin((await getClass(classId)).institutionId);
  return [
    {
      label: translate("Make a picture for the class…"),
      action: async () => (await import("./class_administration.tsx")).makeClassPicture(classId),
    },
    {
      label: translate("Hide the class from everybody…"),
      isDangerous: true,
      action: () => void moderate(translate("Hide this class from everybody?"), () => hideClassAsAdmin(classId)),
    },
    {
      label: translate("Hide its school from everybody…"),
      isDangerous: true,
      action: () => void moderate(translate("Hide the school of this class, with all its classes?"), hideSchool),
    },
  ];
}

/** Answers whether it is gone. */
export const deleteForEverybody = (item: SharedClassItem): Promise<boolean> =>
  moderate(translate("Delete “{{title}}” for the whole class?", { title: item.title }), () =>
    deleteClassItemAsAdmin(item),
  );

async function moderate(question: string, act: () => Promise<unknown>): Promise<boolean> {
  // A declined question and a failed request both answer false, and only a finished request
  // answers true.
  if (!(await confirmUser(question, { buttonKind: "danger" }))) return false;
  try {
    await act();
    toast.success(translate("Done"));
    return true;
  } catch (error) {
    toast.error(messageOf(error));
    return false;
  }
}
