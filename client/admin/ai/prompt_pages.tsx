/*
 * Makes up two admin pages that share no state: one shows what AI requests cost for each class of
 * users, the other which prompts belong to which feature. The usage page gets its stats from
 * StatisticsFrame and breaks them down from class to time window to single prompt. The map page
 * loads the prompt objects when it opens and remembers the key of one prompt; a link in the table
 * sets it, which opens the dialog, and closing the dialog clears it.
 */
import { type ReactElement, useState } from "react";
import { hasRight } from "#client/settings/account/accounts.ts";
import { iterateAiFeatureDefinitions } from "#client/settings/ai_feature_tree.ts";
import { Table } from "#client/ui/display/table.tsx";
import { Dialog } from "#client/ui/popups/dialog.tsx";
import { AdminSection, Loaded } from "../cells/admin_sections.tsx";
import { formatCount } from "../cells/percents.ts";
import { adminPost, useAdminLoadOnOpen } from "../requests.ts";
import { StatisticsFrame } from "../statistics/statistics_frame.tsx";
import {
  type AiUsageStats,
  aiUsageStats,
  type PromptObject,
  type PromptUsageMap,
  promptObjects,
  promptsByCost,
  sumPromptUsage,
  toDollars,
  usageOfClass,
  userClasses,
} from "./ai_usage.ts";
import { SystemPromptContent } from "./payloads.tsx";

/** What each class of users asks of AI, and what that costs. */
export function AiUsagePage(): ReactElement {
  // StatisticsFrame may call back without stats, and then a hint to recompute takes the place of
  // the sections.
  return (
    <StatisticsFrame form={aiUsageStats}>
      {(stats) =>
        stats ? (
          userClasses.map((userClass) => <AiUsageClassSection key={userClass.userType} {...userClass} data={stats} />)
        ) : (
          <p>Recompute the stats to see these numbers.</p>
        )
      }
    </StatisticsFrame>
  );
}

interface AiUsageClassSectionProps {
  userType: string;
  name: string;
  data: AiUsageStats;
}

/**
 * `days` is the number asked of usageOfClass as well as the row key, so each may occur only once.
 * The title is only for display.
 */
const windows = [
  { days: 1, title: "Last Day" },
  { days: 7, title: "Last Week" },
  { days: 30, title: "Last Month" },
];

/**
 * Each window is looked up on its own, and the result is spread into the block as its request
 * count and prompts. The class name is put before the window's title, as in "<name> Last Week".
 */
function AiUsageClassSection({ userType, name, data }: AiUsageClassSectionProps): ReactElement {
  return (
    <section className="flex flex-col gap-4 border-t pt-2 text-ui">
      <h3 className="sticky top-0 z-10 zq-clr-background-primary py-2 font-semibold text-lg">{name} Users</h3>
      {windows.map(({ days, title }) => (
        <AiUsageWindowBlock key={days} title={`${name} ${title}`} {...usageOfClass(data, userType, days)} />
      ))}
    </section>
  );
}

interface AiUsageWindowBlockProps {
  title: string;
  numRequests: number;
  /**
   * Undefined if there is no usage by prompt; the block then still shows its totals but no table
   * of prompts.
   */
  prompts: PromptUsageMap | undefined;
}

function AiUsageWindowBlock({ title, numRequests, prompts }: AiUsageWindowBlockProps): ReactElement {
  // Also called without prompts, and the lines below read its fields unchecked, so it has to give
  // totals in that case too.
  const total = sumPromptUsage(prompts);
  // Labels double as row keys and must differ. The cost is written out unrounded here, unlike in
  // the table of prompts, so the rounded costs there need not add up to it.
  const figures = [
    ["Total Cost (dollars):", String(toDollars(total.costInMillicents))],
    ["Total Input Tokens:", formatCount(total.inputTokens)],
    ["Total Output Tokens:", formatCount(total.outputTokens)],
    ["Total Tokens:", formatCount(total.totalTokens)],
  ];
  return (
    <div className="flex flex-col items-start gap-3">
      <h4 className="font-medium text-md">{title}</h4>
      <p>Number of Requests: {formatCount(numRequests)}</p>
      <Table aria-label="Total Stats" className="[&_tr:first-child>td]:border-t-0">
        <Table.Body>
          {figures.map(([label, value]) => (
            <Table.Row key={label}>
              <Table.Cell>{label}</Table.Cell>
              <Table.Cell className="text-right tabular-nums">{value}</Table.Cell>
            </Table.Row>
          ))}
        </Table.Body>
      </Table>
      <h5 className="font-medium">Top Prompts</h5>
      {prompts && <PromptUsageTable prompts={prompts} />}
    </div>
  );
}

/**
 * The order must match the figures in PromptUsageTable: four counts, which take their keys from
 * here by position, and then the cost. The column of names has its own header and is not in this
 * list.
 */
const promptColumns = ["Count", "Input Tokens", "Output Tokens", "Total Tokens", "Cost (Dollars)"];

/**
 * Rows come in the order that promptsByCost gives. Costs are rounded to whole cents but not
 * padded: 1.237 dollars reads 1.24, 2.5 stays 2.5, and 0.004 becomes 0, so a prompt that shows 0
 * may still have cost something.
 */
function PromptUsageTable({ prompts }: { prompts: PromptUsageMap }): ReactElement {
  return (
    <div className="max-w-full overflow-x-auto">
      <Table>
        <Table.Header>
          <Table.Row>
            <Table.HeaderCell>Prompt</Table.HeaderCell>
            {promptColumns.map((label) => (
              <Table.HeaderCell key={label} className="text-right">
                {label}
              </Table.HeaderCell>
            ))}
          </Table.Row>
        </Table.Header>
        <Table.Body>
          {promptsByCost(prompts).map(([name, usage]) => (
            <Table.Row key={name}>
              <Table.Cell className="font-mono text-sm">{name}</Table.Cell>
              {[usage.count, usage.inputTokens, usage.outputTokens, usage.totalTokens].map((figure, i) => (
                <Table.Cell key={promptColumns[i]} className="text-right tabular-nums">
                  {formatCount(figure)}
                </Table.Cell>
              ))}
              <Table.Cell className="text-right tabular-nums">
                {Math.round(toDollars(usage.costInMillicents) * 100) / 100}
              </Table.Cell>
            </Table.Row>
          ))}
        </Table.Body>
      </Table>
    </div>
  );
}

/** Which prompts stand behind each feature that people can switch off. */
export function PromptMapPage(): ReactElement {
  // The answer is parsed before anything is drawn. Its keys are dropped later by Object.values, so
  // the table goes by the promptName inside each object.
  const prompts = useAdminLoadOnOpen(async () => promptObjects.parse(await adminPost("/admin/prompt_objects")));
  // Undefined while no dialog is open. The dialog stands outside the table and passes "{}" as
  // input, since no run supplies one here.
  const [activePromptKey, setActivePromptKey] = useState<string>();
  return (
    <AdminSection>
      <p className="max-w-[720px] zq-clr-content-secondary">
        Whoever switches a feature off in the AI settings gets none of its prompts. A prompt without a feature here
        cannot be switched off on its own.
      </p>
      <Loaded from={prompts}>
        {(objects) => (
          <FeaturePromptMap promptObjects={Object.values(objects)} setActivePromptKey={setActivePromptKey} />
        )}
      </Loaded>
      {activePromptKey && (
        <Dialog size="lg" title={activePromptKey} onClose={() => setActivePromptKey(undefined)}>
          <SystemPromptContent promptName={activePromptKey} input="{}" />
        </Dialog>
      )}
    </AdminSection>
  );
}

interface FeaturePromptMapProps {
  promptObjects: readonly PromptObject[];
  setActivePromptKey(promptKey: string): void;
}

/**
 * Pixels of indentation for each level below the first.
 */
const INDENT = 30;

/**
 * One row for each feature, in the order of the feature tree. Depth counts from 1: top features
 * are bold with no indent, and depth 3 is moved in by 60 pixels. A prompt is listed only beside
 * the very feature its metadata names, not beside that feature's parents, and one that names no
 * feature of the tree is not listed. A feature without prompts keeps its row with an empty list.
 */
function FeaturePromptMap({ promptObjects: objects, setActivePromptKey }: FeaturePromptMapProps): ReactElement {
  // Copied first, because sort works in place and the list belongs to the caller. Sorting once is
  // enough, as the filter for each feature keeps the order.
  const sorted = [...objects].sort((a, b) => a.promptName.localeCompare(b.promptName));
  return (
    <Table className="w-full! whitespace-normal!">
      <Table.Header>
        <Table.Row>
          <Table.HeaderCell className="w-72">Feature</Table.HeaderCell>
          <Table.HeaderCell>Mapped Prompts</Table.HeaderCell>
        </Table.Row>
      </Table.Header>
      <Table.Body>
        {[...iterateAiFeatureDefinitions()].map(({ definition: { feature, name }, depth }) => (
          <Table.Row key={feature}>
            <Table.Cell className="align-top">
              <div style={{ paddingInlineStart: (depth - 1) * INDENT }} className={depth === 1 ? "font-bold" : ""}>
                {name}
              </div>
            </Table.Cell>
            <Table.Cell>
              <ul className="flex flex-col gap-1">
                {sorted
                  .filter(({ metadata }) => metadata.feature === feature)
                  .map(({ promptName, metadata }) => (
                    <li key={promptName}>
                      <PromptKeyLink promptKey={promptName} setActivePromptKey={setActivePromptKey} />:{" "}
                      {metadata.useDescription}
                    </li>
                  ))}
              </ul>
            </Table.Cell>
          </Table.Row>
        ))}
      </Table.Body>
    </Table>
  );
}

interface PromptKeyLinkProps {
  promptKey: string;
  setActivePromptKey(promptKey: string): void;
}

/** Who may not read prompts sees only their names. */
function PromptKeyLink({ promptKey, setActivePromptKey }: PromptKeyLinkProps): ReactElement {
  // Without this right the name is plain text. As the button below is what sets a prompt key, the
  // dialog with the prompt's text then never opens.
  if (!hasRight("ADMIN_AI_PROMPT_TEXT")) return <code>{promptKey}</code>;
  return (
    <button
      type="button"
      className="font-mono text-sm zq-clr-content-accent underline underline-offset-2"
      onClick={() => setActivePromptKey(promptKey)}
    >
      {promptKey}
    </button>
  );
}
