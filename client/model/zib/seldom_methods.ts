/** Families that no key press and no first screen needs. `zib_methods.ts` announces their methods. */
import "../decks/deck_cards.ts";
import "../decks/learning_state.ts";
import "../lines/columns.ts";
import "../lines/sections.ts";
import "../merging/merging.ts";
import "../moves/duplication.ts";
import "../moves/move_command.ts";
import "../moves/sorting.ts";
import "../payloads/drawing_saves.ts";
import "../payloads/learning_content.ts";
import "../portals/portal_making.ts";
import "../properties/property_writing.ts";
import "../references/export_closure.ts";
import "../removal/removal.ts";
import "../search_portals/embedded_searches.ts";
import "../tags/tag_writing.ts";
import "../templates/template_sync.ts";
