import type { PracticeExam } from "#client/records/practice_exam.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";

type Mode = NonNullable<PracticeExam["mode"]>;

const keyOfUser = () => `sessionQuizRevealMode:${Accounts.userId() ?? ""}`;

/** How somebody took their last guided quiz. The next one begins so too. */
export const usualSessionMode = (): Mode => (localStorageIfAny()?.getItem(keyOfUser()) === "test" ? "test" : "study");

export const rememberSessionMode = (mode: Mode): void =>
  localStorageIfAny()?.setItem(keyOfUser(), mode === "test" ? "test" : "learn");
