import { type ReactElement, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { SkipIcon } from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { addCourseScopeRule, type CourseScope, type CourseScopeRule, resolveCourseScope } from "./course_scope.ts";
import { courseScopeCategories } from "./scope_categories.ts";
import { suggestCourseScopeCategories } from "./scope_matching.ts";

interface CourseScopeMenuProps {
  /** What the question is about. */
  sourceId: string;
  question: string;
  answer: string;
  lessonKey?: string;
  ruleSource?: CourseScopeRule["source"];
  /** Without a label. */
  compact?: boolean;
  onSkip(): void;
  onRuleSaved?(rule: CourseScopeRule): void;
}

/** "Don’t need to know this for my course": skips a question, and those like it from now on. */
export function CourseScopeMenu({ compact, sourceId, ...asked }: CourseScopeMenuProps): ReactElement | null {
  const scope = useAsync(async () => {
    const source = await getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsync(sourceId);
    return source && resolveCourseScope(source).catch(reportFailure);
  }, [sourceId]);
  const [categoryIds, setCategoryIds] = useState<readonly string[]>([]);
  if (!scope) return null;
  const { answer, lessonKey, onRuleSaved, onSkip, question, ruleSource } = asked;
  const suggest = async () => {
    const source = await getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsync(sourceId);
    const args = { question, answer, courseName: scope.courseName };
    // Without AI only this one question can be skipped.
    if (source) setCategoryIds(await suggestCourseScopeCategories(args, [source]).catch(() => []));
  };
  const save = (categoryId: string, label: string) => {
    const rule: CourseScopeRule = { categoryId, text: label, sourceQuestion: question, lessonKey, source: ruleSource };
    const undo = addCourseScopeRule(scope, rule);
    onSkip();
    onRuleSaved?.(rule);
    tellSaved(scope, label, lessonKey !== undefined, undo);
  };
  const categories = courseScopeCategories().filter(({ id }) => categoryIds.includes(id));
  const options: MenuEntry[] = [
    ...categories.map(({ id, label }) => ({ label, action: () => save(id, label) })),
    ...(categories.length > 0 ? (["divider"] as const) : []),
    { label: translate("Just skip this question"), action: onSkip },
  ];
  return (
    <Menu options={options} onOpen={() => void suggest()}>
      <Button kind="quiet" size="small" startEnhancer={SkipIcon}>
        {compact ? undefined : translate("Don’t need to know this for my course")}
      </Button>
    </Menu>
  );
}

function tellSaved({ courseName, kind }: CourseScope, rule: string, isInLesson: boolean, undo: () => void): void {
  const consequence = {
    course: translate("Lessons in this course won’t ask about: {{rule}}", { rule }),
    folder: translate("Lessons in this folder won’t ask about: {{rule}}", { rule }),
    pdf: translate("Lessons from this source won’t ask about: {{rule}}", { rule }),
  }[kind];
  const lines = [
    translate("Saved to {{scope}}", { scope: courseName }),
    consequence,
    isInLesson && translate("Matching questions later in this lesson will offer to skip."),
  ];
  const run = trackClick("activity", "CourseScopeMenu", "onClick:control", undo);
  toast.success(lines.filter(Boolean).join("\n"), { action: { label: translate("Undo"), run } });
}

function reportFailure(error: unknown): undefined {
  console.error("Loading the quiz course scope failed", error);
  return undefined;
}
