/*
 * Shows the answer of one model: its status, time, token use and cost, any error or reasoning, and
 * the output. The output appears either by itself or as differences from a baseline. The baseline
 * belongs to the parent and comes in as a prop, so one choice reaches every result that is given
 * it; whether a result shows the comparison is its own state.
 */
import { type ReactElement, useState } from "react";
import { aiModelInformation, getReasoningLabel } from "#client/ai_calls/models/model_information.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { formatCount } from "../cells/percents.ts";
import { toDollars } from "./ai_usage.ts";
import { ConsoleSectionLabel } from "./console_prompt.tsx";
import type { ConsoleResult } from "./console_runs.ts";
import { copyWithToast } from "./copying.tsx";
import { OutputDiffView } from "./output_diff_view.tsx";
import { PromptPipelinePayloadViewer } from "./payloads.tsx";
import { toAiRunUsage } from "./run_graph.ts";

/** An output that others are held against. It stays while one opens other runs. */
export interface Baseline {
  /** Of the run and the model that wrote it. */
  id: string;
  name: string;
  /**
   * The output as it stood at the click that chose it, held as text of its own, so the comparison
   * needs no access to the run it came from.
   */
  text: string;
}

interface ResultViewProps {
  result: ConsoleResult;
  id: string;
  baseline: Baseline | undefined;
  /**
   * Undefined ends the comparison.
   */
  onBaseline(baseline: Baseline | undefined): void;
}

/**
 * Keyed by the status type, so a status added there fails to compile until it has a label and a
 * look here.
 */
const statusLooks: Record<ConsoleResult["status"], [label: string, className: string]> = {
  running: ["Running", "zq-clr-background-accent zq-clr-content-accent"],
  done: ["Done", "zq-clr-background-success zq-clr-content-success"],
  error: ["Failed", "zq-clr-background-danger zq-clr-content-danger"],
  stopped: ["Stopped", "zq-clr-background-warning zq-clr-content-warning"],
};

/** What one model has answered. */
export function ResultView({ result, id, baseline, onBaseline }: ResultViewProps): ReactElement {
  // Times are in milliseconds: started at 1,500 and finished at 4,200 shows as 2.7 s. Without
  // `finishedAt` no time is shown.
  const { config, status, output, reasoning, error, startedAt, finishedAt } = result;
  // On from the start, so choosing a baseline turns the other finished results to differences at
  // once. The toggle affects this result alone.
  const [isCompared, setCompared] = useState(true);
  const isBaseline = baseline?.id === id;
  // The baseline is not compared with itself, and a running result is shown plainly, since the
  // part still to come would count as a difference.
  const comparison = !isBaseline && isCompared && status !== "running" ? baseline : undefined;
  const [label, look] = statusLooks[status];
  // The model is a free string and may have no entry in the table, hence the optional access.
  const thinking = getReasoningLabel(aiModelInformation[config.model]?.defaultReasoningModelConfig);
  return (
    <article aria-label={config.model} className="flex min-w-0 flex-col gap-3 rounded-md border p-3">
      <div className="flex flex-wrap items-center gap-2">
        <h4 className="font-semibold">{config.model}</h4>
        {thinking && <span className="text-sm zq-clr-content-secondary">thinks: {thinking}</span>}
        <span className={`inline-flex items-center gap-1 rounded-xs px-1.5 font-medium text-xs ${look}`}>
          {status === "running" && <Spinner size={11} />}
          {label}
        </span>
        {finishedAt !== undefined && (
          <span className="text-sm zq-clr-content-tertiary tabular-nums">
            {((finishedAt - startedAt) / 1000).toFixed(1)} s
          </span>
        )}
      </div>
      <UsageLine result={result} />
      {error && (
        <p role="alert" className="zq-clr-content-danger">
          {error}
        </p>
      )}
      {reasoning && (
        <details>
          <summary className="cursor-default zq-clr-content-secondary">Reasoning</summary>
          <pre className="mt-2 whitespace-pre-wrap break-words font-mono text-xs">{reasoning}</pre>
        </details>
      )}
      <ConsoleSectionLabel detail={`${formatCount(output.length)} characters`}>
        {comparison ? `Against ${comparison.name}` : "Output"}
      </ConsoleSectionLabel>
      {comparison ? (
        <OutputDiffView baseline={comparison.text} text={output} />
      ) : (
        <PromptPipelinePayloadViewer text={output} />
      )}
      {output !== "" && (
        <div className="flex flex-wrap gap-2">
          <Button size="small" onClick={() => void copyWithToast(output)}>
            Copy
          </Button>
          <Button
            size="small"
            onClick={() => onBaseline(isBaseline ? undefined : { id, name: config.model, text: output })}
          >
            {isBaseline ? "Stop comparing" : "Compare others with this"}
          </Button>
          {baseline && !isBaseline && (
            <Button size="small" onClick={() => setCompared(!isCompared)}>
              {isCompared ? "Show output" : "Show differences"}
            </Button>
          )}
        </div>
      )}
    </article>
  );
}

function UsageLine({ result }: { result: ConsoleResult }): ReactElement | null {
  if (!result.usage) return null;
  const usage = toAiRunUsage(result.usage);
  const { inputCostInMillicents, outputCostInMillicents, thinkingCostInMillicents } = usage;
  // Only unknown costs drop out; a cost of 0 stays. If none is known, the price is omitted instead
  // of reading as zero. Costs of 1,200 and 3,400 millicents add up to 4,600, shown as $0.0460.
  const costs = [inputCostInMillicents, outputCostInMillicents, thinkingCostInMillicents].filter(
    (cost) => cost !== undefined,
  );
  const entries = [
    `${formatCount(usage.inputTokens ?? 0)} tokens in`,
    `${formatCount(usage.outputTokens ?? 0)} out`,
    `${formatCount(usage.thinkingTokens ?? 0)} thinking`,
    costs.length > 0 && `$${toDollars(costs.reduce((sum, cost) => sum + cost, 0)).toFixed(4)}`,
  ];
  // Without known costs the last entry is `false`, which the filter removes before joining.
  return <p className="text-sm zq-clr-content-tertiary tabular-nums">{entries.filter(Boolean).join(" · ")}</p>;
}
