-- A sentence with each phrase that a book teaches.

alter table public.phrases
  add column example_en text not null default '',
  add column example_zh text not null default '';

create or replace view public.phrase_book_learning_items with (security_invoker = true) as
  select item.phrase_book_id, item.book_code, book.name as book_name, book.exam as book_exam, book.level as book_level, item.sequence,
    item.phrase_id, phrase.phrase_key, phrase.display, phrase.normalized, phrase.meaning_zh, item.source_page,
    phrase.example_en, phrase.example_zh
  from public.phrase_book_items item
  join public.phrase_books book on book.id = item.phrase_book_id
  join public.phrases phrase on phrase.id = item.phrase_id;

select private.limit_sizes();
