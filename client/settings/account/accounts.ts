import { M_CREATION_OR_LAST_UNDELETE_TIME } from "#client/records/document_fields.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { LOCAL_USER_ID } from "#client/storage/ids/knowledge_base_forms.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { knowledgeBaseListSettings } from "../knowledge_base_list_settings.ts";

export interface AccountRecord {
  _id: string;
  createdAt?: Date;
  /** What a backend lets the account do. */
  rights: readonly string[];
  roles: readonly string[];
  experiments: readonly string[];
}

/** The signed-in account, or the one user that there is without a backend. All of it is reactive. */
export const Accounts = {
  userId(): string | undefined {
    return SignInStore.get()?.user._id ?? LOCAL_USER_ID;
  },

  user(): AccountRecord | undefined {
    const user = SignInStore.get()?.user;
    if (!user) return { _id: LOCAL_USER_ID, createdAt: timeOfFirstStart(), rights: [], roles: [], experiments: [] };
    const { _id, createdAt, rights = [], roles = [], experiments = [] } = user;
    return { _id, createdAt: createdAt ? new Date(createdAt) : undefined, rights, roles, experiments };
  },
};

/** There is a backend, and it does not know who this is. Reactive. The one user without a backend is signed in. */
export function isSignedOut(): boolean {
  return backendBaseUrl !== "" && SignInStore.get() === undefined;
}

/** Whether the signed-in account has a right or feature that a backend gives. */
export function hasRight(code: string): boolean {
  return Accounts.user()?.rights.includes(code) ?? false;
}

/** Whether the account may do anything that others may not. Its logs are longer. */
export function isAdministrator(): boolean {
  return Accounts.user()?.rights.some((right) => right.startsWith("ADMIN_")) ?? false;
}

/** The next three go by what the person is, not by single rights. Of other accounts nothing is known here. */
export function isAdmin(userId = Accounts.userId()): boolean {
  return userId === Accounts.userId() && hasRole("admin");
}

export function isStaffAccount(userId = Accounts.userId()): boolean {
  return isAdmin(userId) || (userId === Accounts.userId() && hasRole("staff"));
}

export function isSupportStaff(): boolean {
  return hasRole("support");
}

const hasRole = (role: string): boolean => Accounts.user()?.roles.includes(role) ?? false;

/** The first start makes a knowledge base and stores the list that names it. */
function timeOfFirstStart(): Date | undefined {
  const list = knowledgeBaseListSettings.localKnowledgeBases.getObject();
  return list && new Date(list[M_CREATION_OR_LAST_UNDELETE_TIME]);
}
