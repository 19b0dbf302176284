import { computed, inject, provide, useAttrs, type ComputedRef, type InjectionKey } from "vue";

/** What a form's field says of the control in it, as attributes. */
export type FieldParts = {
  /** The label names the control with this id. */
  readonly id?: string;
  readonly "aria-invalid"?: boolean;
  readonly "aria-required"?: boolean;
  readonly "aria-describedby"?: string;
};

const fieldKey: InjectionKey<ComputedRef<FieldParts>> = Symbol("field");

export const provideFieldParts = (parts: ComputedRef<FieldParts>): void => provide(fieldKey, parts);

/** For a control. One with a name of its own, as the country code before a number, leaves the label to its neighbour. */
export function useFieldParts(): ComputedRef<FieldParts> {
  const attrs = useAttrs();
  const field = inject(fieldKey, undefined);
  return computed(() => {
    const parts = field?.value ?? {};
    return attrs["aria-label"] === undefined ? parts : { "aria-invalid": parts["aria-invalid"] };
  });
}
