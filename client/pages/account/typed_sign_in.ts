import { useState } from "react";
import { FastSession } from "#client/settings/fast_session.ts";

type Field = keyof typeof FastSession.signIn;

/**
 * A field of the forms. Its text stays when the person goes from one form to the other. The form has a state of its own:
 * the session tells its readers a moment later, and a field that is behind would lose letters.
 */
export function useTypedSignIn(field: Field, given = ""): [string, (text: string) => void] {
  const stored = FastSession.signIn[field];
  const [text, setText] = useState(() => stored.getNonReactive() ?? given);
  return [
    text,
    (next) => {
      setText(next);
      stored.set(next);
    },
  ];
}
