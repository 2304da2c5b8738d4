import { z } from 'zod';

/** A value that matches the schema, with either all optional fields or none. */
export function sampleOf(schema: z.core.$ZodType, isFull: boolean): unknown {
  const sample = (inner: z.core.$ZodType) => sampleOf(inner, isFull);
  if (schema instanceof z.ZodObject) {
    const fields = Object.entries(schema.shape).filter(([, field]) => isFull || !field.safeParse(undefined).success);
    return Object.fromEntries(fields.map(([name, field]) => [name, sample(field)]));
  }
  if (schema instanceof z.ZodOptional || schema instanceof z.ZodDefault) return sample(schema.def.innerType);
  if (schema instanceof z.ZodNullable) return isFull ? sample(schema.def.innerType) : null;
  if (schema instanceof z.ZodArray) return isFull ? [sample(schema.element)] : [];
  if (schema instanceof z.ZodRecord) return isFull ? { name: sample(schema.valueType) } : {};
  if (schema instanceof z.ZodUnion) return sample(schema.options.at(isFull ? -1 : 0)!);
  if (schema instanceof z.ZodEnum) return schema.options[0];
  if (schema instanceof z.ZodLiteral) return [...schema.values][0];
  if (schema instanceof z.ZodNumber) return 1;
  if (schema instanceof z.ZodString) return 'text';
  if (schema instanceof z.ZodBoolean) return true;
  if (schema instanceof z.ZodLazy) return { any: [null, 1] };
  throw new Error(`No sample for ${schema._zod.def.type}`);
}
