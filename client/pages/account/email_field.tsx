import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { TextField } from "#client/ui/controls/text_field.tsx";

interface EmailFieldProps {
  value: string;
  /** What is wrong with it. */
  problem?: string;
  /** Where only one address will do. */
  disabled?: boolean;
  onChange(email: string): void;
}

/** By which an account is found. Forms begin with it. */
export function EmailField({ disabled, problem, ...field }: EmailFieldProps): ReactElement {
  return (
    <TextField
      autoFocus={!disabled}
      type="email"
      autoComplete="username"
      label={translate("Email")}
      error={problem}
      disabled={disabled}
      {...field}
    />
  );
}
