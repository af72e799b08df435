import type { ReactElement } from "react";
import {
  buildLearnPdfFilteredOutlineFromSections,
  learnPdfPageGetSectionsInOrder,
} from "#client/learning/plan/state/plan_sections.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SanitizedMarkdownView } from "#client/ui/markdown/sanitized_markdown_view.tsx";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";

/** Something that somebody has shared and the user has saved: its text, to be read and learnt from. */
export function SharedTextView({ zibId }: SourceViewProps): ReactElement {
  const { isArticle, text, title } = useReactive(
    () => {
      const saved = getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(zibId);
      return {
        isArticle: saved?.hasPowerup(BuiltInPowerupCode.SavedSharedArticleStudy),
        text: saved?.[ZibFieldKeys.SHARED_ARTICLE_SOURCE_TEXT] ?? "",
        title: saved?.getKeyAsString(),
      };
    },
    [zibId],
    "SharedTextView",
  );
  // Of a shared plan there is no more than its sections.
  const outline = useAsync(async () => {
    const sections = (!isArticle && (await learnPdfPageGetSectionsInOrder(zibId))) || [];
    return buildLearnPdfFilteredOutlineFromSections(sections);
  }, [isArticle, zibId]);
  if (title === undefined || outline === undefined) return <CenteredSpinner />;
  return (
    <article className="h-full overflow-y-auto px-6 pt-11 pb-20">
      <div className="mx-auto max-w-[720px] select-text">
        <h1 className="mb-5 font-[650] text-2xl">{title || translate("Untitled")}</h1>
        {/* A plan needs no pictures: those that a stranger put into it would tell their host who reads it. */}
        <SanitizedMarkdownView contentSource={text ? "authored" : "ai"}>{text || outline}</SanitizedMarkdownView>
      </div>
    </article>
  );
}
