import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button, type ButtonProps } from "./button.tsx";
import { Tooltip } from "./tooltip.tsx";

export interface LabeledButtonProps extends Omit<ButtonProps, "children" | "size" | "className"> {
  /** Both texts are given in English and translated here. */
  label?: string;
  buttonText: string;
  tooltip?: ReactNode;
  datacy?: string;
}

/** A button among the fields of a form, under a label like theirs. */
export function LabeledButton({ label, buttonText, tooltip, datacy, ...button }: LabeledButtonProps): ReactElement {
  return (
    <div className="zq-labeled-button flex flex-col items-start gap-2">
      {label && <span className="font-medium text-ui">{translate(label)}</span>}
      <Tooltip label={tooltip}>
        <Button size="small" data-cy={datacy} {...button}>
          {translate(buttonText)}
        </Button>
      </Tooltip>
    </div>
  );
}
