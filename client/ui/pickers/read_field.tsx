import { type ReactElement, useState } from "react";
import { TextField, type TextFieldProps } from "../controls/text_field.tsx";

interface ReadFieldProps extends TextFieldProps {
  /** What the user has begun with. */
  typed?: string;
  /** Takes what was typed for a value, or leaves the former one. */
  onRead(text: string): void;
}

/** Its words stand for a value. They are read when the field is left, and then it shows which one that is. */
export function ReadField({ value, typed: begun, onRead, ...field }: Omit<ReadFieldProps, "onChange">): ReactElement {
  const [typed, setTyped] = useState(begun || undefined);
  const read = () => {
    if (typed === undefined) return;
    setTyped(undefined);
    onRead(typed);
  };
  return (
    <TextField
      {...field}
      value={typed ?? value}
      onChange={setTyped}
      onBlur={read}
      onKeyDown={(event) => {
        if (event.key !== "Enter" || typed === undefined) return;
        // First one sees what it is taken for.
        event.preventDefault();
        event.stopPropagation();
        read();
      }}
    />
  );
}
