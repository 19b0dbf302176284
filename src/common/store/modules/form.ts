import { Logger } from "@/common/logsink";
import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

type Lists = readonly [readonly unknown[], readonly unknown[]];
type Forms = Readonly<Record<string, unknown>>;

type FormState = {
  schemaQuery: Readonly<Record<string, unknown>>;
  formList: Lists;
  syncIds: Lists;
  syncKeys: readonly unknown[];
  /** By form id. */
  oldFormMapList: readonly [Forms, Forms];
};

const defaults = (): FormState => ({
  schemaQuery: {},
  formList: [[], []],
  syncIds: [[], []],
  syncKeys: [],
  oldFormMapList: [{}, {}],
});
const { field, reset } = fieldMutations(defaults);
const logger = new Logger("renderer/store/modules/form");

/** How far the lists of collection forms are in step with the server. */
export const form = defineModule({
  state: defaults,
  mutations: {
    form_setQueryInfo(state, query: FormState["schemaQuery"] = {}) {
      logger.info("form_setQueryInfo setschemaquery message => ", query);
      state.schemaQuery = query;
    },
    form_setFormLists: field("formList"),
    form_setSyncIds: field("syncIds"),
    form_setSyncKeys: field("syncKeys"),
    form_setOldFormMapList: field("oldFormMapList"),
    account_clear: reset,
  },
});
